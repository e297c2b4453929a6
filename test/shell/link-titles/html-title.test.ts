import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseHtmlTitle, usableTitle } from '../../../src/shell/link-titles/html-title.js';

test('the first title element is read, decoded and put on one line', () => {
  const cases: [html: string, title: string][] = [
    ['<html><TITLE data-x="1">\n  Two\n\t words </Title><title>other</title>', 'Two words'],
    ['<title>a &amp; b &LT;i> &#39;c&#39; &quot;&nbsp;d&quot;</title>', 'a & b <i> \'c\' " d"'],
    ['<title>&amp;#x41;&#66;&#X43; &amp;lt;</title>', 'ABC &lt;'],
    ['<title>a&#0;b&#1114112;c&#xD800;d&#x99999999999999999999;e</title>', 'a b c d e'],
    ['<titles>no</titles><title>yes</title>', 'yes'],
    ['<title>never closed', ''],
    ['<title', ''],
    ['no title', ''],
  ];
  for (const [html, title] of cases) assert.equal(parseHtmlTitle(html), title, html);
});

test('a hostile page takes linear time', () => {
  // Work that grows with the square takes minutes, and runs into the runner's time limit.
  const LENGTH = 4_000_000;
  for (const part of ['<title ', '<title>', '</title', '&#x1', '&#', '<title></title ']) {
    assert.equal(parseHtmlTitle(part.repeat(LENGTH / part.length)), '', part);
    assert.ok(parseHtmlTitle(`<title>${part.repeat(LENGTH / part.length)}</title>`).length <= LENGTH, part);
  }
});

test('titles of error pages are none, and long ones are cut', () => {
  for (const title of ['Just a moment...', '403 FORBIDDEN', 'Error', 'Attention Required! | Wall']) {
    assert.equal(usableTitle(title), '', title);
  }
  assert.equal(usableTitle('Terrors of the deep'), 'Terrors of the deep');
  assert.equal(usableTitle('x'.repeat(300)).length, 240);
  assert.equal(usableTitle(`${'x'.repeat(240)} error`).length, 240);
  assert.equal(usableTitle(`${'x'.repeat(239)}😀`), 'x'.repeat(239));
});
