import { fieldsOf, type MessageHandlers, type RequestHandlers } from '../bridge/index.js';
import { defaultProjectDirSetting, sanitizeWorkspaceCwd } from './backend/locations.js';
import { versionInfo } from './backend/version.js';
import { recentLogs, revealLog } from './desktop-log.js';
import type { Shell } from './start/start-up.js';

type ShellRequest =
  | 'quor:connection'
  | 'quor:gateway:ws-url'
  | 'quor:api'
  | 'quor:bootstrap:reset'
  | 'quor:bootstrap:cancel'
  | 'quor:bootstrap:get'
  | 'quor:boot-progress:get'
  | 'quor:launch-attribution'
  | 'quor:workspace:sanitize'
  | 'quor:version'
  | 'quor:logs:reveal'
  | 'quor:logs:recent'
  | 'quor:setting:defaultProjectDir:get';

/** The page's requests about the shell itself and its backend. */
export function shellHandlers(shell: Shell): Pick<RequestHandlers, ShellRequest> {
  const { backend, progress, installation, log, engine, attribution } = shell;
  return {
    'quor:connection': () => backend.ensureBackend(),
    'quor:gateway:ws-url': () => backend.freshGatewayWsUrl(),
    'quor:api': (request) => backend.api(fieldsOf(request)),
    'quor:bootstrap:reset': () => backend.resetBootstrap(),
    'quor:bootstrap:cancel': () => backend.cancelBootstrap(),
    'quor:bootstrap:get': () => backend.bootstrapState,
    'quor:boot-progress:get': () => progress.state,
    'quor:launch-attribution': () => attribution.current,
    'quor:workspace:sanitize': (cwd) => sanitizeWorkspaceCwd(cwd, installation),
    'quor:version': () => versionInfo(engine, installation),
    'quor:logs:reveal': () => revealLog(log, engine.shell),
    'quor:logs:recent': () => recentLogs(log),
    'quor:setting:defaultProjectDir:get': () => defaultProjectDirSetting(installation),
  };
}

export function shellMessageHandlers({ quit }: Shell): Pick<MessageHandlers, 'quor:lifecycle:quit-flush-complete'> {
  return { 'quor:lifecycle:quit-flush-complete': quit.onQuitFlushComplete };
}
