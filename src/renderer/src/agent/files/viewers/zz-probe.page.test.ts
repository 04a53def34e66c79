/*
 * Shows table and code viewers with very large or malformed content and logs how long they take.
 * Each case mounts one viewer in a fixed-size box, times the first frame and the next two, then
 * scrolls a table ten times and keeps the slowest step. No time is compared with a limit, so only
 * an error or the 15-second timeout fails a case.
 */
import { expect, test } from 'vitest'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import CodeBlock from './code-block.vue'
import CsvTable from './csv-table.vue'

const frame = () => new Promise(done => requestAnimationFrame(() => setTimeout(done, 0)))
const row = 'Larch,"12 samples",2031-03-04,bridge over the Alva\n'
const wide = (columns: number, rows: number) =>
  Array.from({ length: rows }, (_, r) =>
    Array.from({ length: columns }, (_, c) => `c${r}x${c}`).join(','),
  ).join('\n')
/**
 * Each entry holds a label, the viewer, its content and the file name. In the open-quote case the
 * 100,000 long rows lose their quotes, so the one after the 5 never finds a partner.
 */
const cases: [string, object, string, string][] = [
  ['plain 100k', CsvTable, row.repeat(100_000), 'a.csv'],
  [
    'open quote 5MB',
    CsvTable,
    `${row.repeat(10)}a 5" board,x\n${row.replaceAll('"', '').repeat(100_000)}`,
    'a.csv',
  ],
  ['2000 columns', CsvTable, wide(2000, 500), 'a.csv'],
  ['10000 columns', CsvTable, wide(10000, 100), 'a.csv'],
  [
    'json one line 400k',
    CodeBlock,
    JSON.stringify(Array.from({ length: 10000 }, (_, i) => ({ id: i, name: 'Larch sample' }))),
    'a.json',
  ],
  ['5MB unknown', CodeBlock, 'let a = {"x": 1} // what\n'.repeat(200_000), 'a.zzz'],
]
test.for(cases)('probe %s', { timeout: 15_000 }, async ([name, component, content, filename]) => {
  {
    const start = performance.now()
    showComponent(() =>
      h('div', { style: 'width: 632px; height: 600px' }, h(component, { content, filename })),
    )
    await frame()
    const first = performance.now()
    await frame()
    await frame()
    const later = performance.now()
    const scroller = document.querySelector('table')?.parentElement
    let longest = 0
    if (scroller)
      for (let i = 0; i < 10; i++) {
        const s = performance.now()
        scroller.scrollTop += 900
        await frame()
        longest = Math.max(longest, performance.now() - s)
      }
    console.log(
      name,
      content.length,
      Math.round(first - start),
      Math.round(later - first),
      'scroll',
      Math.round(longest),
    )
    // The next case looks for the first table in the document, so this one must be gone by then.
    document.body.replaceChildren()
  }
  expect(1).toBe(1)
})
