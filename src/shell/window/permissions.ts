/*
 * Answers the default session's questions about media access, asks the system for the microphone
 * and sets the spell checker's language. The session asks in two ways, and both must be answered:
 * a request gets its answer through a callback, a check as a return value.
 */
import { errorText } from '../../base/text.js';
import type { Engine, PermissionDetails } from '../../engine/contract.js';

const FALLBACK_LANGUAGE = 'en-US';

/** The UI page may listen to the microphone, and nothing else. */
export function installMediaPermissions({ defaultSession }: Engine['session']): void {
  defaultSession.setPermissionRequestHandler((_page, permission, callback, details) =>
    callback(isAudioCapturePermission(permission, details)),
  );
  defaultSession.setPermissionCheckHandler((_page, permission, _origin, details) =>
    isAudioCaptureCheck(permission, details),
  );
}

export function isAudioCapturePermission(permission: string, details?: PermissionDetails): boolean {
  if (permission !== 'media') return permission === 'audioCapture';
  // A request lists all the kinds it wants at once and gets one answer, so ['audio', 'video'] is
  // refused as a whole.
  const types = details?.mediaTypes;
  // Some systems ask for the microphone without naming it.
  if (!Array.isArray(types) || !types.length) return true;
  return types.includes('audio') && !types.includes('video');
}

export function isAudioCaptureCheck(permission: string, details?: PermissionDetails): boolean {
  // A check names at most one kind. A missing or unknown kind passes; only 'video' is refused.
  return (permission === 'media' || permission === 'audioCapture') && details?.mediaType !== 'video';
}

export async function requestMicrophoneAccess(
  { systemPreferences }: Pick<Engine, 'systemPreferences'>,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  // True here means that there is no system prompt to wait for, not that a microphone exists.
  if (platform !== 'darwin' || !systemPreferences.askForMediaAccess) return true;
  return systemPreferences.askForMediaAccess('microphone');
}

export function configureSpellChecker({ app, session }: Pick<Engine, 'app' | 'session'>, log: (text: string) => void) {
  const { defaultSession } = session;
  if (!defaultSession.setSpellCheckerLanguages) return;
  try {
    defaultSession.setSpellCheckerLanguages([
      spellCheckerLanguage(app.getLocale(), defaultSession.availableSpellCheckerLanguages ?? []),
    ]);
  } catch (error) {
    log(`Spellchecker setup failed: ${errorText(error)}`);
  }
}

export function spellCheckerLanguage(locale: string, available: readonly string[]): string {
  const own = locale || FALLBACK_LANGUAGE;
  // From the most exact to the most general: 'de-AT' with only 'de' and 'en-US' available gives
  // 'de'. An empty locale starts at the fallback, which is also the answer when nothing matches.
  const candidates = [own, own.split('-')[0]!, FALLBACK_LANGUAGE, 'en'];
  return candidates.find((language) => available.includes(language)) ?? FALLBACK_LANGUAGE;
}
