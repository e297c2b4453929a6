/*
 * Sorts files by the extension of their name alone, without looking at their content. All lookups
 * go through one helper that ignores letter case, and a name that no table knows gets a fallback
 * type, plain text or false.
 */
import { extname } from 'node:path';
import { MEDIA_TYPES, UNKNOWN_TYPE } from '../../base/file-types.js';

/** The names by which the page knows its syntax highlighters. */
const PREVIEW_LANGUAGE_BY_EXT = new Map([
  ['.c', 'c'],
  ['.conf', 'ini'],
  ['.cpp', 'cpp'],
  ['.css', 'css'],
  ['.csv', 'csv'],
  ['.go', 'go'],
  ['.graphql', 'graphql'],
  ['.h', 'c'],
  ['.hpp', 'cpp'],
  ['.html', 'html'],
  ['.java', 'java'],
  ['.js', 'javascript'],
  ['.json', 'json'],
  ['.jsx', 'jsx'],
  ['.kt', 'kotlin'],
  ['.lua', 'lua'],
  ['.md', 'markdown'],
  ['.mjs', 'javascript'],
  ['.py', 'python'],
  ['.rb', 'ruby'],
  ['.rs', 'rust'],
  ['.sh', 'shell'],
  ['.sql', 'sql'],
  ['.svg', 'xml'],
  ['.toml', 'toml'],
  ['.ts', 'typescript'],
  ['.tsx', 'tsx'],
  ['.txt', 'text'],
  ['.xml', 'xml'],
  ['.yaml', 'yaml'],
  ['.yml', 'yaml'],
  ['.zsh', 'shell'],
]);

/**
 * The media protocol answers 415 for whatever is missing here, so a new format must be added
 * before pages can play it.
 */
const STREAMABLE_MEDIA_EXTS = new Set([
  '.avi',
  '.flac',
  '.m4a',
  '.mkv',
  '.mov',
  '.mp3',
  '.mp4',
  '.ogg',
  '.opus',
  '.wav',
  '.webm',
]);

const PREVIEW_HTML_EXTENSIONS = new Set(['.html', '.htm']);

/**
 * Only the last suffix counts, dot included: `A.TAR.GZ` gives `.gz`, while `Makefile` and `.env`
 * have none.
 */
function extensionOf(path: string): string {
  return extname(path).toLowerCase();
}

export function mimeTypeForPath(path: string): string {
  return MEDIA_TYPES.get(extensionOf(path)) ?? UNKNOWN_TYPE;
}

export function previewLanguageForPath(path: string): string {
  return PREVIEW_LANGUAGE_BY_EXT.get(extensionOf(path)) ?? 'text';
}

export function isStreamableMedia(path: string): boolean {
  return STREAMABLE_MEDIA_EXTS.has(extensionOf(path));
}

export function isHtml(path: string): boolean {
  return PREVIEW_HTML_EXTENSIONS.has(extensionOf(path));
}
