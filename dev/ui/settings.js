/*
 * Builds the settings page once and fills it from the desktop bridge whenever `onShow` runs.
 * Buttons call the bridge and mostly leave the display to other paths: a new zoom level and the
 * progress of an update come back through listeners registered while building, and the folder is
 * read again after it was set. Version and log are read only in `onShow`, so they stay as they
 * were until the page is shown again.
 */
import { actionButton, announce, element } from './dom.js';

const desktop = window.quorDesktop;

export function settingsView({ signOut }) {
  const folder = element('output');
  const zoom = element('output');
  const about = element('dl');
  const update = element('output', { textContent: 'Not checked yet' });
  // How it goes on is told as progress.
  const install = actionButton('Install', () => desktop.updates.apply(), { hidden: true, className: 'primary' });
  const log = element('pre', { className: 'log', tabIndex: 0, 'aria-label': 'Log' });

  const showFolder = async () => {
    const { dir, defaultLabel } = await desktop.settings.getDefaultProjectDir();
    folder.textContent = dir ?? `${defaultLabel} (default)`;
  };
  // A `dir` of null stands for no choice of one's own. The folder is then read back, so the page
  // shows what the desktop has stored.
  const setFolder = async (dir) => {
    await desktop.settings.setDefaultProjectDir(dir);
    await showFolder();
  };
  const showZoom = ({ percent }) => {
    zoom.textContent = `${percent} %`;
  };
  // Makes a button's action. The level is asked for at each press: −10 at 110 sets 100, while a
  // change of 0 means back to 100. The new number appears through `onChanged`.
  const zoomBy = (change) => async () => {
    const { percent } = await desktop.zoom.get();
    desktop.zoom.setPercent(change ? percent + change : 100);
  };
  desktop.zoom.onChanged(showZoom);
  desktop.updates.onProgress(({ message }) => {
    update.textContent = message;
  });

  const view = element(
    'section',
    { className: 'settings' },
    group(
      'Project folder',
      folder,
      actionButton('Choose…', async () => {
        const { canceled, dir } = await desktop.settings.pickDefaultProjectDir();
        if (!canceled) await setFolder(dir);
      }),
      actionButton('Use the default', () => setFolder(null)),
    ),
    group(
      'Zoom',
      zoom,
      actionButton('−', zoomBy(-10), { 'aria-label': 'Smaller' }),
      actionButton('+', zoomBy(10), { 'aria-label': 'Larger' }),
      actionButton('Actual size', zoomBy(0)),
    ),
    group(
      'Notifications',
      element('output', { textContent: 'Shown by the system' }),
      actionButton('Show one', async () => {
        const shown = await desktop.notify({ title: 'Quor', body: 'This is what a notification looks like.' });
        if (!shown) announce('This system shows no notifications.');
      }),
    ),
    group(
      'Updates',
      update,
      install,
      actionButton('Check', async () => {
        const { supported, message, error, targetVersion, behind } = await desktop.updates.check();
        // The desktop's own message goes before the error, and the fixed text is the last resort.
        if (!supported || error) update.textContent = message ?? error ?? 'Updates are not available here.';
        else update.textContent = behind ? `Version ${targetVersion} is available` : 'Up to date';
        // Hides the button again if a later check finds nothing newer.
        install.hidden = !behind;
      }),
    ),
    group('Account', element('output', { textContent: 'Development page' }), actionButton('Sign out', signOut)),
    element('h2', { textContent: 'About' }),
    about,
    element(
      'div',
      { className: 'row' },
      element('h2', { textContent: 'Log' }),
      actionButton('Show the file', () => desktop.revealLogs()),
    ),
    log,
  );
  return {
    element: view,
    onShow: async () => {
      showZoom(await desktop.zoom.get());
      await showFolder();
      const version = await desktop.getVersion();
      // Each entry becomes a term and its value, with a name like `fooBar` shown as "foo bar".
      about.replaceChildren(
        ...Object.entries(version).flatMap(([name, value]) => [
          element('dt', { textContent: name.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`) }),
          element('dd', { textContent: value }),
        ]),
      );
      log.textContent = (await desktop.getRecentLogs()).lines.join('\n');
      // Goes to the newest lines; it has to follow the text, which determines the height.
      log.scrollTop = log.scrollHeight;
    },
  };
}

function group(name, ...parts) {
  return element('div', { className: 'row' }, element('h2', { textContent: name }), ...parts);
}
