/*
 * Operates the font menu of a whole composer with clicks and keys, and compares the markup of the
 * body with the events sent to tracking. The bridge records those events and the addresses opened
 * outside the application. Which fonts are installed differs between machines, so the expectations
 * for Calibri and Aptos depend on a probe.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InlineComposer from '../inline-composer.vue'

const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const button = page.getByRole('button', { name: /^Font:/ })
const option = (name: string) => page.getByRole('option', { name, exact: true })

/**
 * A local source looks only among the fonts of the machine, so one loaded by the page does not
 * count. Loading fails for a missing family, which becomes false here.
 */
const isInstalled = (family: string): Promise<boolean> =>
  new FontFace('probe', `local("${family}")`).load().then(
    () => true,
    () => false,
  )

/** Opens a composer and selects its only word. */
const openComposer = async () => {
  const events = recordCalls<[name: string, properties: unknown]>()
  const opened = recordCalls<[address: string]>()
  openPageBridge({ shell: { openExternal: opened.answer }, tracking: { event: events.answer } })
  showComponent(() =>
    h('div', { style: 'display: flex; height: 400px' }, [
      h(InlineComposer, { mode: 'new', accounts: [exampleAccount('gmail', [])], prefillBody: '<p>word</p>' }),
    ]),
  )
  await editor.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await button.click()
  return {
    opened: opened.calls,
    // Filtered at each call, so it includes events that came after opening, and leaves out those
    // that have nothing to do with fonts.
    events: () => events.calls.filter(([name]) => name.startsWith('compose_font')),
  }
}

test('a choice writes the whole stack, and the shipped fonts stand in for missing ones', async () => {
  const { events } = await openComposer()
  // The list is complete once the browser has looked for the fonts.
  await expect.element(option('Inter')).toBeVisible()
  await document.fonts.ready
  for (const name of ['Inter', 'Calibri']) {
    await option(name).click()
    await expect.element(button).toHaveTextContent(name)
    await expect.element(editor).toHaveFocus()
    // Opens the menu again for the next name.
    await button.click()
  }
  // One span is left after two choices: Calibri has replaced Inter instead of being nested in it.
  expect(editor.element().innerHTML).toBe(
    '<p><span style="font-family: Calibri, Carlito, -apple-system, BlinkMacSystemFont, &quot;Segoe UI&quot;, sans-serif;">word</span></p>',
  )
  const hasCalibri = await isInstalled('Calibri')
  // Without Calibri the second event reads available false and preview twin. Inter has to be
  // available on every machine.
  expect(events().map(([, properties]) => properties)).toEqual([
    { family: 'Inter', available: true, preview: 'native' },
    { family: 'Calibri', available: hasCalibri, preview: hasCalibri ? 'native' : 'twin' },
  ])
})

// The probe runs before the test is registered, and a machine that has Aptos skips it.
test.skipIf(await isInstalled('Aptos'))(
  'the missing default font can be had, and nothing changes',
  async () => {
    const { opened, events } = await openComposer()
    await option('Download Aptos…').click()
    await expect.element(button).toHaveTextContent('Aptos')
    expect(editor.element().innerHTML).toBe('<p>word</p>')
    expect(opened).toHaveLength(1)
    // The download is the sole font event, so the click was not also counted as a choice.
    expect(events()).toEqual([['compose_font_download_opened', { family: 'Aptos' }]])
  },
)
