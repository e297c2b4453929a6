import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LinkTitles, type TitleSource } from '../../../src/shell/link-titles/link-titles.js';

function noted(answer: TitleSource) {
  const urls: string[] = [];
  const source: TitleSource = (url) => {
    urls.push(url);
    return answer(url);
  };
  return { urls, source };
}

test('texts that are no web address start nothing', async () => {
  const { urls, source } = noted(async () => 'title');
  const titles = new LinkTitles([source]);
  for (const text of ['word', '/path', 'file:///etc/passwd', '--output=x', 'javascript:1', '', null, {}]) {
    assert.equal(await titles.fetchLinkTitle(text), '');
  }
  assert.deepEqual(urls, []);
});

test('the page is opened only when its text has no usable title, and each answer is kept', async () => {
  const text = noted(async (url) => {
    if (url.includes('broken')) throw new Error('no curl');
    return url.includes('plain') ? 'Plain' : 'Just a moment...';
  });
  const page = noted(async (url) => (url.includes('wall') ? 'Access denied' : 'Rendered'));
  const titles = new LinkTitles([text.source, page.source]);
  for (const _ of [1, 2]) {
    assert.equal(await titles.fetchLinkTitle('https://plain.example'), 'Plain');
    assert.equal(await titles.fetchLinkTitle('https://broken.example'), 'Rendered');
    assert.equal(await titles.fetchLinkTitle('https://wall.example'), '');
  }
  assert.deepEqual(text.urls, ['https://plain.example/', 'https://broken.example/', 'https://wall.example/']);
  assert.deepEqual(page.urls, ['https://broken.example/', 'https://wall.example/']);
});

test('links to the same page share one lookup', async () => {
  const { urls, source } = noted(async (url) => url);
  const titles = new LinkTitles([source]);
  const links = [
    ' https://www.Example.com/a/ ',
    'http://example.com:8080/a#part',
    'https://me:secret@example.com/a//',
    'https://example.com/a?',
  ];
  const found = await Promise.all(links.map((link) => titles.fetchLinkTitle(link)));
  assert.deepEqual(new Set(found), new Set(['https://www.example.com/a/']));
  assert.equal(await titles.fetchLinkTitle('https://example.com/a?b'), 'https://example.com/a?b');
  assert.equal(urls.length, 2);
});

test('the 501st page pushes out the first', async () => {
  const { urls, source } = noted(async () => 'title');
  const titles = new LinkTitles([source]);
  for (let page = 0; page <= 500; page += 1) await titles.fetchLinkTitle(`https://a.example/${page}`);
  await titles.fetchLinkTitle('https://a.example/1');
  assert.equal(urls.length, 501);
  await titles.fetchLinkTitle('https://a.example/0');
  assert.equal(urls.length, 502);
});
