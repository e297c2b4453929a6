import type { Listener, Session, SessionEvents, WebContents } from '../../engine/contract.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronWatchdog } from './electron-watchdog.js';

/** The tabs of one browser session share a storage partition, which has one place for each of these hooks. */
export interface SessionRoute {
  readonly session: Session;
  /** Of the tabs that are watched now, in the order in which they came. */
  readonly watchdogs: Set<ElectronWatchdog>;
  /** Installed, like the permission handlers, while there are watchdogs. */
  onDownload: Listener<SessionEvents['will-download']> | null;
}

const sessionRoutes = new WeakMap<Session, SessionRoute>();

export function ensureSessionRoute(watchdog: ElectronWatchdog, session: Session): void {
  const route = sessionRoutes.get(session) ?? { session, watchdogs: new Set(), onDownload: null };
  sessionRoutes.set(session, route);
  route.watchdogs.add(watchdog);
  watchdog.sessionRoute = route;
  if (!route.onDownload) installHooks(route);
}

/** Without watchdogs nothing may keep the last one, its tab and its runtime alive. */
export function releaseSessionRoute(watchdog: ElectronWatchdog): void {
  const route = watchdog.sessionRoute;
  watchdog.sessionRoute = null;
  if (!route) return;
  route.watchdogs.delete(watchdog);
  if (route.watchdogs.size || !route.onDownload) return;
  route.session.removeListener('will-download', route.onDownload);
  route.onDownload = null;
  route.session.setPermissionRequestHandler(null);
  route.session.setPermissionCheckHandler(null);
}

/** Whose page asks; the first one where the engine can't name a page. */
export function sessionRouteTarget(
  { watchdogs }: Pick<SessionRoute, 'watchdogs'>,
  page: WebContents | null | undefined,
): ElectronWatchdog | null {
  const candidates = [...watchdogs].filter(({ entry }) => !page || entry.webContents === page);
  // A tab that has just got another record for its page is watched twice for a moment.
  const current = page && candidates.find(({ entry, runtime }) => runtime.workbenches.get(entry.id) === entry);
  return current || candidates[0] || null;
}

function installHooks(route: SessionRoute): void {
  const { session } = route;
  route.onDownload = (_event, item, page) => sessionRouteTarget(route, page)?._handleNativeDownload(item);
  session.on('will-download', route.onDownload);
  session.setPermissionRequestHandler((page, permission, answer, details) => {
    const watchdog = sessionRouteTarget(route, page);
    const allowed = isPermissionGranted(route, page, permission);
    const facts = { id: watchdog?.entry.id, permission, allowed };
    watchdog?.eventBus.emit(EVENT_TYPES.PERMISSION_REQUESTED, { ...facts, details: details ?? {} });
    answer(allowed);
    watchdog?.eventBus.emit(EVENT_TYPES.PERMISSION_RESOLVED, facts);
  });
  session.setPermissionCheckHandler((page, permission) => isPermissionGranted(route, page, permission));
}

/** What no page can be named for may come from any tab, so it needs what all of them grant. */
function isPermissionGranted(route: SessionRoute, page: WebContents | null | undefined, permission: string): boolean {
  if (page) return sessionRouteTarget(route, page)?._isPermissionGranted(permission) ?? false;
  return (
    route.watchdogs.size > 0 && [...route.watchdogs].every((watchdog) => watchdog._isPermissionGranted(permission))
  );
}
