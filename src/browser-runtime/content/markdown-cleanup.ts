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
  const clean = given
    // Only what has a key: documentation speaks of `{name}` and the like.
    .replace(/`\{(?:"[^"]*"|\w+)\s*:[\s\S]*?\}`/g, '')
    .replace(/\{"\$type":[^}]{100,}\}/g, '')
    .replace(/\{"[^"]{5,}":\{[^}]{100,}\}/g, '')
    .split('\n')
    .filter((line) => line.trim() !== '' && !isData(line.trim()))
    .join('\n')
    .trim();
  return { content: clean, filteredCharsRemoved: given.length - clean.length };
}
