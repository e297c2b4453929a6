export interface CleanMarkdown {
  content: string;
  filteredCharsRemoved: number;
}

/**
 * Takes out the data that applications leave among their words. It also runs inside pages, so it uses nothing from outside
 * its body.
 */
export function preprocessMarkdownContent(content: unknown): CleanMarkdown {
  const given = String(content ?? '');
  const isData = (line: string) => {
    if (line.length <= 100 || !/^[{[]/.test(line)) return false;
    try {
      return typeof JSON.parse(line) === 'object';
    } catch {
      return false;
    }
  };
  const cleanWords = (text: string) =>
    text
      // What is short is an example of a documentation, which has it in the middle of a sentence.
      .replace(/`\{(?:"[^"]*"|\w+)\s*:[^`]*\}`/g, (code) => (code.length > 100 || code.includes('"$type"') ? '' : code))
      .replace(/\{"\$type":[^}]{100,}\}/g, '')
      .replace(/\{"[^"]{5,}":\{[^}]{100,}\}/g, '')
      .split('\n')
      .filter((line) => !isData(line.trim()))
      .join('\n');
  const clean = given
    // Blocks of code are there to be read, and whole pages of data are such a block.
    .split(/^(```\n[\s\S]*?\n```)$/m)
    .map((part, at) => (at % 2 ? part : cleanWords(part)))
    .join('')
    .split('\n')
    .filter((line) => line.trim() !== '')
    .join('\n')
    .trim();
  return { content: clean, filteredCharsRemoved: given.length - clean.length };
}
