import type { Core } from './core.js';
import type { HostReport } from './host.page.js';
import type { Page } from './page.js';

/** Nothing is granted unless the handlers of the page's partition say so. */
export class Permissions {
  readonly #core: Core;

  constructor(core: Core) {
    this.#core = core;
  }

  /** What a frame asks by itself: downloads, which have a decision of their own, and the pointer lock. */
  requested(page: Page, { request, permission }: Extract<HostReport, { report: 'permission' }>): void {
    const answer = (granted: boolean) => {
      this.#core.host.ask('answerPermission', request, granted).catch(() => {
        // The window has gone, and the page with it.
      });
    };
    if (permission === 'download') answer(true);
    else if (!page.partition.permissionRequest) answer(false);
    else page.partition.permissionRequest(page, permission, answer, {});
  }
}
