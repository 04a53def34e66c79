/*
 * Two composers, or one that gets hidden, run on a page with a stubbed bridge, to check that an
 * assistant reacts only to what is meant for it. Answers travel over one shared bridge and are
 * told apart by `reqId` alone. The dismiss command is shared as well, so its `when` has to find
 * out whether an assistant is concerned.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { getCommand } from '#renderer/core/keymap/commands.ts'
import type { AiDraftWriteStart } from '#shared/types/ai-write.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InlineComposer from '../../inline-composer.vue'

test('the assistants of two composers do not touch each other', async () => {
  const requests: AiDraftWriteStart[] = []
  const { push } = openPageBridge({
    aiDraftWrite: {
      start(request) {
        requests.push(request)
        return { success: true, data: true }
      },
      cancel: () => ({ success: true, data: true }),
    },
  })
  const accounts = [exampleAccount('gmail', [])]
  const composers = ['One', 'Two'].map(name => ({
    name,
    api: shallowRef<InstanceType<typeof InlineComposer>>(),
  }))
  showComponent(() =>
    composers.map(({ name, api }) =>
      h('div', { style: 'display: flex; block-size: 360px; inline-size: 700px' }, [
        h(InlineComposer, { mode: 'new', accounts, prefillBody: `<p>${name}</p>`, ref: api }),
      ]),
    ),
  )
  // The refs and editors are used below without polling, so the composers have to be mounted and
  // filled by then.
  await nextTick()
  await nextTick()
  const editors = page.getByRole('textbox', { name: 'Message', exact: true })
  const panels = page.getByRole('region', { name: 'Write with the assistant' })
  // Reads the snapshot, not the editor, so an answer that still waits does not count as text.
  const readText = (index: number) => composers[index]?.api.value?.snapshot().body.replace(/<[^>]*>/g, '')

  // A word is selected in both composers, and both answers arrive at once.
  for (const [index, { api }] of composers.entries()) {
    getSelection()?.selectAllChildren(editors.nth(index).element().querySelector('p') as Element)
    api.value?.openAiWrite('shortcut')
    await userEvent.fill(panels.nth(index).getByRole('textbox'), 'Write')
    await userEvent.keyboard('{Enter}')
    // Waiting here keeps the order: the request at an index belongs to the composer at the same
    // index.
    await expect.poll(() => requests.length).toBe(index + 1)
  }
  // Both chunks go out before either turn is done, so the two answers overlap.
  for (const [index, { reqId }] of requests.entries())
    push('aiDraftWrite', 'onEvent', { reqId, type: 'chunk', data: `<p>Answer ${index}</p>` })
  for (const { reqId } of requests) push('aiDraftWrite', 'onEvent', { reqId, type: 'done' })
  await expect.element(panels.nth(0).getByRole('button', { name: 'Accept' })).toBeVisible()
  await panels.nth(1).getByRole('button', { name: 'Accept' }).click()
  await expect.poll(() => readText(1)).toBe('Answer 1')
  // The first composer shows its answer in the editor, but its message is still "One": accepting
  // in the second has settled nothing here.
  expect([readText(0), editors.nth(0).element().textContent]).toEqual([
    'One',
    expect.stringContaining('Answer 0'),
  ])

  // The focus is in the second composer now, whose panel has closed.
  const dismiss = getCommand(CommandId.AppDismissAiWrite)
  // `has` says yes to every question about the context, so the refusal must come from the
  // command's own condition.
  expect(dismiss?.when?.({ has: () => true })).toBe(false)
  // Needs no index, because only the first composer still has a panel.
  await panels.getByRole('button', { name: 'Discard' }).click()
  await expect.element(panels).not.toBeInTheDocument()
  expect([readText(0), readText(1)]).toEqual(['One', 'Answer 1'])
})

test('Escape on another screen is not meant for the assistant of a hidden composer', async () => {
  openPageBridge({})
  const accounts = [exampleAccount('gmail', [])]
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  const isShown = shallowRef(true)
  showComponent(() =>
    h('div', { style: { display: isShown.value ? 'flex' : 'none', blockSize: '360px' } }, [
      h(InlineComposer, { mode: 'new', accounts, prefillBody: '<p>One</p>', ref: composer }),
    ]),
  )
  await nextTick()
  await nextTick()
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })
  getSelection()?.selectAllChildren(editor.element().querySelector('p') as Element)
  composer.value?.openAiWrite('shortcut')
  await expect.element(page.getByRole('region', { name: 'Write with the assistant' })).toBeVisible()
  // Looks the command up at each call. Without a registered command this would give undefined,
  // which fails both checks below.
  const takesEscape = () => getCommand(CommandId.AppDismissAiWrite)?.when?.({ has: () => true })
  expect(takesEscape()).toBe(true)
  // Hiding by style keeps the composer mounted and its panel open. Since the command applied a
  // moment ago, only the hiding can explain that it no longer does.
  isShown.value = false
  await nextTick()
  expect(takesEscape()).toBe(false)
})
