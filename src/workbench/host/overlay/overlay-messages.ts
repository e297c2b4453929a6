import { fieldsOf, type MessageHandlers } from '../../../bridge/index.js';
import type { BrowserWorkbench } from '../workbench.js';

/** What the views over the visited pages report. Each message counts only from the view that it belongs to. */
export function overlayMessageHandlers(host: BrowserWorkbench) {
  const { overviewCatcherOpenTarget: openTargets } = host;
  return {
    'quor:scrim:dismiss': ({ sender }) => {
      if (sender === host.scrimView?.webContents) host.options.send('quor:scrim:dismissed');
    },
    'quor:overview:tileClick': ({ sender }) => {
      const id = openTargets.get(sender.id);
      if (id) host.options.send('quor:overview:open', { id });
    },
    'quor:overview:tileWheel': ({ sender }, wheel) => {
      if (!openTargets.has(sender.id)) return;
      const { deltaX, deltaY } = fieldsOf(wheel);
      host.options.send('quor:overview:wheel', { deltaX: Number(deltaX) || 0, deltaY: Number(deltaY) || 0 });
    },
  } satisfies Partial<MessageHandlers>;
}
