/** Names one committed document of one native view of a tab. */
export interface DocumentIdentity {
  documentRevision: number;
  navigationEpoch: number;
  viewEpoch: number;
}

/** What the page itself says about its icons. */
export interface FaviconInspection {
  documentUrl?: string;
  /** The URLs of the `link` elements whose `rel` has the token "icon", as written. */
  declaredIcons?: readonly string[];
}

/** When not accepted, the tab's icon stays; an accepted empty `favicon` clears it. */
export interface FaviconSelection {
  accepted: boolean;
  favicon: string;
}

/** Lets favicon events through only for the document that it is bound to. */
export interface FaviconDocumentGate {
  bind(identity?: Partial<DocumentIdentity>): void;
  /** Nothing matches until the next `bind`. */
  invalidate(): void;
  matches(identity?: Partial<DocumentIdentity>): boolean;
}

const REFUSED: FaviconSelection = Object.freeze({ accepted: false, favicon: '' });

export function createFaviconDocumentGate(initial?: Partial<DocumentIdentity>): FaviconDocumentGate {
  let bound: DocumentIdentity | null = normalizedIdentity(initial);
  return {
    bind(identity) {
      bound = normalizedIdentity(identity);
    },
    invalidate() {
      bound = null;
    },
    matches(identity) {
      const { documentRevision, navigationEpoch, viewEpoch } = normalizedIdentity(identity);
      return (
        bound?.documentRevision === documentRevision &&
        bound.navigationEpoch === navigationEpoch &&
        bound.viewEpoch === viewEpoch
      );
    },
  };
}

/**
 * Chooses the icon for one favicon event. The inspection may end in a later document than it began in, so the event
 * must still be current before and after it. Rejects when the inspection fails.
 */
export async function resolveCurrentDocumentFavicon({
  candidates,
  documentIdentity,
  gate,
  inspectDocument,
  isCurrent = () => true,
}: {
  candidates: readonly string[];
  documentIdentity: Partial<DocumentIdentity>;
  gate: FaviconDocumentGate;
  inspectDocument: () => Promise<FaviconInspection>;
  isCurrent?: () => boolean;
}): Promise<FaviconSelection> {
  const documentIsCurrent = () => gate.matches(documentIdentity) && isCurrent();
  if (!documentIsCurrent()) return REFUSED;
  const inspection = await inspectDocument();
  return documentIsCurrent() ? selectDocumentFavicon(candidates, inspection) : REFUSED;
}

/** The last candidate that the document declares or, when it declares none, its origin's "/favicon.ico". */
export function selectDocumentFavicon(
  candidates: readonly string[],
  { documentUrl = '', declaredIcons = [] }: FaviconInspection = {},
): FaviconSelection {
  const declared = new Set(resolvedUrls(declaredIcons, documentUrl));
  const reported = resolvedUrls(candidates, documentUrl);
  if (!reported.length) return declared.size ? REFUSED : { accepted: true, favicon: '' };
  const implicitIcon = declared.size ? null : implicitOriginFavicon(documentUrl);
  const favicon = reported.findLast((url) => declared.has(url) || url === implicitIcon);
  return favicon ? { accepted: true, favicon } : REFUSED;
}

function implicitOriginFavicon(documentUrl: string): string | null {
  if (!URL.canParse(documentUrl)) return null;
  const { origin, protocol } = new URL(documentUrl);
  return protocol === 'http:' || protocol === 'https:' ? `${origin}/favicon.ico` : null;
}

/** Without the empty ones; a value that does not resolve is kept as it is. */
function resolvedUrls(texts: readonly string[], documentUrl: string): string[] {
  const base = documentUrl || undefined;
  return texts
    .map((text) => text.trim())
    .filter((text) => text !== '')
    .map((text) => (URL.canParse(text, base) ? new URL(text, base).href : text));
}

function normalizedIdentity(identity: Partial<DocumentIdentity> = {}): DocumentIdentity {
  const { documentRevision, navigationEpoch, viewEpoch } = identity;
  return {
    documentRevision: Number(documentRevision) || 0,
    navigationEpoch: Number(navigationEpoch) || 0,
    viewEpoch: Number(viewEpoch) || 0,
  };
}
