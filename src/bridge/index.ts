export type * from './channels.js';
export {
  fieldsOf,
  type HandlerOptions,
  isMainPage,
  type MessageHandlers,
  type RequestHandlers,
  registerHandlers,
} from './handlers.js';
export type { QuorDesktop } from './quor-desktop.js';
export type * from './records.js';
