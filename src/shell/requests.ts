/*
 * Builds the table that joins channel names to calls on the shell's services. Building it calls
 * none of them: a handler does its work, or reads its value, when its channel is asked, and hands
 * the result straight back.
 */
import { defaultProjectDirSetting, sanitizeWorkspaceCwd } from './backend/locations.js';
import type { BackendApiRequest } from './backend/supervisor.js';
import { versionInfo } from './backend/version.js';
import { recentLogs, revealLog } from './desktop-log.js';
import type { Shell } from './start-up.js';

/** The UI page's requests about the shell itself and its backend, by channel. Whoever registers them checks the sender. */
export function shellRequests(shell: Shell) {
  // The services are picked out once, but `bootstrapState`, `state` and `current` are read inside
  // the handlers, so a page gets the value of that moment and not the one from registration.
  const { backend, progress, places, log, engine, attribution } = shell;
  return {
    'quor:connection': () => backend.ensureBackend(),
    'quor:gateway:ws-url': () => backend.freshGatewayWsUrl(),
    'quor:api': (request?: BackendApiRequest) => backend.api(request ?? { path: '' }),
    'quor:bootstrap:reset': () => backend.resetBootstrap(),
    'quor:bootstrap:cancel': () => backend.cancelBootstrap(),
    'quor:bootstrap:get': () => backend.bootstrapState,
    'quor:boot-progress:get': () => progress.state,
    'quor:workspace:sanitize': (cwd: unknown) => sanitizeWorkspaceCwd(cwd, places),
    'quor:setting:defaultProjectDir:get': () => defaultProjectDirSetting(places),
    'quor:version': () => versionInfo(engine, places),
    'quor:logs:recent': () => recentLogs(log),
    'quor:logs:reveal': () => revealLog(log, engine.shell),
    'quor:launch-attribution': () => attribution.current,
  };
}
