import { stat } from 'node:fs/promises';
import { basename, join, resolve, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { FilePreviewTarget, PreviewTarget, UrlPreviewTarget } from '../../bridge/index.js';
import { isHtml, mimeTypeForPath, previewLanguageForPath } from './file-types.js';
import { fileLooksBinary, TEXT_PREVIEW_MAX_BYTES } from './read-file.js';

const LOCAL_PREVIEW_HOSTS = ['0.0.0.0', '127.0.0.1', '[::1]', 'localhost'];

export interface PreviewPlaces {
  /** Where targets are looked up when the page names no folder. */
  workingFolder(): string;
  homeFolder: string;
}

/** What a path or address in a chat would preview as, or null. Tells about a file but gives none of its content. */
export async function normalizePreviewTarget(
  target: string,
  baseDir: string,
  installation: PreviewPlaces,
): Promise<PreviewTarget | null> {
  const source = target.trim();
  if (!source) return null;
  try {
    return /^https?:\/\//i.test(source)
      ? previewUrlTarget(source)
      : await previewFileTarget(source, baseDir, installation);
  } catch {
    // Chats are full of texts that only look like a path or an address.
    return null;
  }
}

function previewUrlTarget(source: string): UrlPreviewTarget | null {
  const url = new URL(source);
  if (!LOCAL_PREVIEW_HOSTS.includes(url.hostname)) return null;
  // It stands for every address of a server, and not every system can connect to it.
  if (url.hostname === '0.0.0.0') url.hostname = '127.0.0.1';
  return { kind: 'url', label: url.host + (url.pathname === '/' ? '' : url.pathname), source, url: url.href };
}

async function previewFileTarget(
  source: string,
  baseDir: string,
  { workingFolder, homeFolder }: PreviewPlaces,
): Promise<FilePreviewTarget | null> {
  const base = baseDir ? resolve(expandUserPath(baseDir, homeFolder)) : workingFolder();
  const named = source.startsWith('file:') ? fileURLToPath(source) : resolve(base, expandUserPath(source, homeFolder));
  // Not synchronous: a name may lead to another computer, which can take long to answer or never does.
  const path = (await stat(named)).isDirectory() ? join(named, 'index.html') : named;
  const found = await stat(path);
  if (!found.isFile()) return null;
  const byteSize = found.size;
  const mimeType = mimeTypeForPath(path);
  const isImage = mimeType.startsWith('image/');
  // An unreadable file still previews; opening it will tell why it can't be shown.
  const binary = !isImage && (await fileLooksBinary(path).catch(() => false));
  return {
    binary,
    byteSize,
    kind: 'file',
    large: byteSize > TEXT_PREVIEW_MAX_BYTES,
    label: basename(path),
    language: previewLanguageForPath(path),
    mimeType,
    path,
    previewKind: isHtml(path) ? 'html' : isImage ? 'image' : binary ? 'binary' : 'text',
    source,
    url: pathToFileURL(path).href,
  };
}

function expandUserPath(path: string, homeFolder: string): string {
  if (path === '~') return homeFolder;
  return path.startsWith('~/') || path.startsWith(`~${sep}`) ? join(homeFolder, path.slice(2)) : path;
}
