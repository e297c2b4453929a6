import { test } from 'node:test';
import { addView, load, startEngine } from '../../../harness/engine.js';
import { startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

const LOADS = 25;

test('each click of the person reaches its page while another one loads again and again', async () => {
  const site = await startSite({
    '/own': `<button style="width: 200px; height: 100px">0</button>
      <script>document.querySelector('button').onclick = ({ target }) => { target.textContent = Number(target.textContent) + 1 }</script>`,
    '/other': 'Another page',
  });
  const engine = await startEngine();
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  await load(own, site.url('/own'));
  const { page } = addView(engine, window, [100, 200, 400, 300]);
  let loads = 0;
  const loading = (async () => {
    for (; loads < LOADS; loads += 1) await load(page, site.url(`/other?${loads}`));
  })();
  const count = () => own.executeJavaScript('Number(document.querySelector("button").textContent)');
  try {
    for (let click = 1; loads < LOADS; click++) {
      await engine.test.point(window, 'mousePressed', 50, 50, true);
      await engine.test.point(window, 'mouseReleased', 50, 50, true);
      await until(`click ${click}`, async () => (await count()) === click, count);
    }
  } finally {
    await loading;
    await engine.stop();
    await site.close();
  }
});
