import { createChromiumEngine } from '../../../../src/engine/chromium/engine.js';
import { startEarlyEngine } from '../../../../src/engine/chromium/start/early-engine.js';

/**
 * A small shell of its own process: one window on the profile in its first argument. It tells its test what happens;
 * with "hold" it holds the first quit until the test says "go on".
 */
const [userData, mode] = process.argv.slice(2);
const engine = createChromiumEngine(
  startEarlyEngine({
    appPath: process.cwd(),
    resourcesPath: process.cwd(),
    version: '0.0.0',
    userData: userData!,
    headless: !process.env.DISPLAY,
    isTest: true,
  }),
);
const { app } = engine;
const tell = (event: string, facts: object = {}) => process.send!({ event, ...facts });

if (app.requestSingleInstanceLock()) {
  app.once('before-quit', (event) => {
    if (mode === 'hold') event.preventDefault();
    tell('quitting');
  });
  app.on('will-quit', () => tell('will-quit'));
  app.on('second-instance', (_event, argv, cwd) => tell('second', { argv, cwd }));
  app.on('window-all-closed', () => app.quit());
  process.on('message', (command) => {
    if (command === 'crash') engine.BrowserWindow.getAllWindows()[0]!.webContents.loadURL('chrome://crash');
    else app.quit();
  });
  app.setPath('crashDumps', `${userData}/dumps`);
  engine.crashReporter.start({
    companyName: 'Quor',
    productName: 'Quor',
    submitURL: '',
    uploadToServer: false,
    compress: false,
    globalExtra: {},
  });
  await app.whenReady();
  const window = new engine.BrowserWindow({ width: 500, height: 400 });
  window.on('close', () => tell('close'));
  window.webContents.on('render-process-gone', (_event, { reason }) => tell('gone', { reason }));
  await window.loadURL('data:text/html,<title>Open</title>');
  tell('open', { processes: engine.test!.processIds() });
} else {
  app.quit();
}
