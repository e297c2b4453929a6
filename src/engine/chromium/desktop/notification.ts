/*
 * Builds notification classes that share one shape and differ in what `show` does: run a program
 * of the desktop, or record the options. For the desktop, a function for each platform turns the
 * options into a program and its arguments.
 */
import { findProgram } from '../../../base/programs.js';
import type { NotificationConstructor, NotificationOptions } from '../../contract.js';
import type { RecordCall } from '../start/records.js';
import { runProgram } from './run-program.js';

/** Shows notifications with the desktop's own program. */
export function createNotifications(): NotificationConstructor {
  // Undefined on other platforms, such as win32: `isSupported` is then false and `show` does
  // nothing.
  const command = { linux: notifySend, darwin: displayNotification }[process.platform as string];
  return notificationClass(
    () => command !== undefined && findProgram(command({ title: '' })[0]) !== null,
    (options) => {
      const [program, ...args] = command?.(options) ?? [];
      // A notification that can't be shown is no fault of the caller, who gets no result either.
      if (program) runProgram(program, args).catch(() => {});
    },
  );
}

/** Notes the notifications and shows none. */
export function createRecordedNotifications(record: RecordCall): NotificationConstructor {
  return notificationClass(
    () => true,
    (options) => record('Notification.show', options),
  );
}

function notificationClass(
  isSupported: () => boolean,
  show: (options: NotificationOptions) => void,
): NotificationConstructor {
  return class {
    static isSupported = isSupported;
    readonly #options: NotificationOptions;

    constructor(options: NotificationOptions) {
      // A copy, so later changes to the caller's object don't reach the notification.
      this.#options = { ...options };
    }

    show(): void {
      show(this.#options);
    }
  };
}

type Command = [program: string, ...args: string[]];

/**
 * After `--` a title such as "-5 degrees" is not taken for an option. In the body `&` is replaced
 * first; otherwise the `&` of a fresh `&lt;` would be replaced again.
 */
function notifySend({ title, body = '', silent, icon }: NotificationOptions): Command {
  const hints = silent ? ['--hint=boolean:suppress-sound:true'] : [];
  // Desktops may read markup in the body.
  const plain = body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
  return ['notify-send', ...(icon ? [`--icon=${icon}`] : []), ...hints, '--', title, plain];
}

function displayNotification({ title, body = '' }: NotificationOptions): Command {
  // Title and body reach the script as arguments, not as part of its text, so quotes in them can't
  // break it. `silent` and `icon` have no effect here.
  const lines = ['on run argv', 'display notification (item 2 of argv) with title (item 1 of argv)', 'end run'];
  return ['osascript', ...lines.flatMap((line) => ['-e', line]), '--', title, body];
}
