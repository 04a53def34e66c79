/*
 * Runs the agent's whole screen in a browser against a bridge with fixed answers, and checks what
 * is shown, where the focus goes and what the agent is sent. `openRoot` sets the width, records
 * the calls that start a conversation or mark it as viewed, and mounts the screen. The tests then
 * steer it through the shell store or with clicks and keys. Nearly every step is followed by a
 * wait for its effect, because the screen changes asynchronously and the next step relies on the
 * state before it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import ToastHost from '#renderer/components/toast-host.vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { showToast } from '#renderer/core/toasts.ts'
import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import type { DezarudChatAgent, DezarudTarget } from '#shared/types/dezarud.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { ATTACHED_EMAIL as EMAIL, ATTACHED_EVENT as EVENT } from '#tests/support/example-attachments.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import AgentRoot from './agent-root.vue'
import { useNativeAgentShellStore } from './agent-shell-store.ts'

const EXAMPLE = exampleTodo({ updatedAt: new Date().toISOString() })
const DESK: DezarudChatAgent = {
  id: 'agent_drawing_desk',
  serverId: 'srv',
  serverSlug: 'studio',
  serverName: 'Studio',
  displayName: 'Drawing desk',
  description: '',
  runtime: 'cloud',
  status: '',
}
const FILE = { name: 'Plans.pdf', path: 'Plans.pdf', kind: 'file', downloadUrl: '' }

const success = <Data>(data: Data) => ({ success: true, data }) as const

/**
 * The width decides the layout: at 1000 the conversations give way to a preview or to files, at
 * 1300 both fit. `listFiles` can be replaced by a test that needs the reading of files to fail.
 */
const openRoot = async (
  width: number,
  user: Partial<UserCenterInfo> = {},
  listFiles = (): IpcResult<readonly ProjectFileEntry[]> => success([FILE]),
) => {
  // Set before mounting, so that the first layout already has the width under test.
  await page.viewport(width, 800)
  const viewed = recordCalls<[Readonly<{ projectId: string }>]>()
  const started = recordCalls<[Readonly<{ prompt: string; dezarudTarget?: DezarudTarget }>]>()
  let recentsReads = 0
  const { push } = openPageBridge({
    userCenter: { getInfo: () => user as UserCenterInfo },
    nativeAgent: {
      homeIdentity: () =>
        success({
          dorovId: 'ada',
          primaryEmail: 'ada@example.com',
          hasAccess: true,
          hasPersona: true,
        }),
      homeTodosCached: () =>
        success({
          todos: [EXAMPLE],
          source: 'server',
          snapshotVersion: '1',
          todoCount: 1,
          changed: true,
          taxonomy: null,
          refreshState: 'ready',
          openGeneration: 0,
        }),
      homeProjectFiles: listFiles,
      stampViewed: viewed.answer,
      dezarudChatAgents: () => success({ ownerId: 'ada', agents: [DESK] }),
      start: started.answer,
      recentsListCache() {
        // `seenThrough` uses this count as its signal that a change has been worked through.
        recentsReads++
        // The heading of this conversation is expected in the user's language, so the name
        // 'Untitled' from the bridge must not reach the screen as it is.
        const unnamed = { id: 'bridge', name: 'Untitled', updateTime: null, unread: false }
        return success({ items: [unnamed], total: 1, unreadTotal: 0, hasMore: false })
      },
    },
  })
  // The render function below reads these props, so a test can hide or show the mounted screen by
  // setting `active`.
  const props = reactive({ active: true })
  const place = { style: 'display: flex; block-size: 800px' }
  showComponent({ setup: () => () => h('div', place, h(AgentRoot, props)) })
  const { t } = i18n.global
  // Looks texts up by their key, so the same test works in each language. The exact match keeps a
  // longer name that contains the text from being found too.
  const named = (role: 'button' | 'region', key: string) =>
    page.getByRole(role, { name: t(key), exact: true })
  return {
    props,
    push,
    // The agent's id is undefined when the message goes to the default agent.
    started: () => started.calls.map(([{ prompt, dezarudTarget }]) => [prompt, dezarudTarget?.agentId]),
    /** Returns the conversations that the change has marked as viewed. The list is read again afterwards. */
    async seenThrough(change: () => void): Promise<readonly string[]> {
      // Both counts are taken before the change. With one call recorded earlier and one caused by
      // the change, `slice(1)` returns only the new one.
      const [calls, reads] = [viewed.calls.length, recentsReads]
      change()
      // Without this wait, an empty result could simply mean that the mark had not been sent yet.
      await expect.poll(() => recentsReads).toBeGreaterThan(reads)
      return viewed.calls.slice(calls).map(([{ projectId }]) => projectId)
    },
    shell: useNativeAgentShellStore(),
    history: named('region', 'agent.recents.title'),
    button: (key: string) => named('button', key),
  }
}

test('the files of a conversation that was opened offline can be browsed once the servers answer', async () => {
  let isOnline = false
  let refusals = 0
  // Reads `isOnline` at each call, so the same function refuses first and answers later.
  const { shell, push, button } = await openRoot(1300, {}, () => {
    if (isOnline) return success([FILE])
    refusals++
    return { success: false, error: { message: 'offline' } }
  })
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  shell.openProject('bridge')
  // The refusal has to happen before the connection returns. Otherwise the first read could
  // succeed, and the test would say nothing about a second one.
  await expect.poll(() => refusals).toBe(1)
  isOnline = true
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(button('agent.header.files')).toBeVisible()
})

for (const locale of ['en-US', 'ar-EG'] as const)
  test(`in a narrow window in ${locale}, preview and files take the place of the conversations and give it back`, async () => {
    // The language comes first, because `openRoot` already translates the name of the history
    // region.
    await speak(locale)
    const { shell, history, button } = await openRoot(1000)
    await expect.element(history).toBeVisible()
    await page.getByText(EXAMPLE.text).first().click()
    await expect.element(history).not.toBeInTheDocument()
    await button('agentSidebar.conversationHistory').click()
    await expect.element(history).toBeVisible()

    shell.openProject('bridge')
    const title = page.getByRole('heading', { name: i18n.global.t('agent.recents.untitled'), exact: true })
    await expect.element(title).toBeVisible()
    await button('agent.header.files').click()
    await expect.element(history).not.toBeInTheDocument()
    // With the files still open, the conversations depend on the width alone: they return at 1300
    // and leave again at 1000.
    await page.viewport(1300, 800)
    await expect.element(history).toBeVisible()
    await page.viewport(1000, 800)
    await expect.element(history).not.toBeInTheDocument()
    // Leaving the conversation also ends its file pane, so the narrow window has room for the list
    // again.
    await button('agent.header.backToHome').click()
    await expect.element(history).toBeVisible()

    // From here on the list is hidden by the user's own wish. Closing the preview by opening a
    // conversation must not bring it back, unlike above, where only the lack of room had hidden
    // it.
    await button('agent.recents.collapse').click()
    await page.getByText(EXAMPLE.text).first().click()
    shell.openProject('bridge')
    // Waits for the conversation first. The list is already absent, so the next check alone would
    // pass before anything had changed.
    await expect.element(button('agent.header.backToHome')).toBeVisible()
    await expect.element(history).not.toBeInTheDocument()
  })

test('an answer that arrives on screen does not count as new', async () => {
  const { props, shell, push, seenThrough } = await openRoot(1300)
  // Stands for an answer that has just been completed in the conversation 'bridge'.
  const end = () => push('nativeAgent', 'onConversationEnded', { projectId: 'bridge' })
  const open = () => shell.openProject('bridge')
  expect(await seenThrough(open)).toEqual(['bridge'])
  expect(await seenThrough(end)).toEqual(['bridge'])

  // The result is not checked here. The wait makes sure that the reading caused by hiding the
  // screen is over and is not mistaken for the effect of the next step.
  await seenThrough(() => {
    props.active = false
  })
  // The conversation is still the open one, but nobody sees it while the screen is inactive, so it
  // has to stay unread.
  expect(await seenThrough(end)).toEqual([])
  await seenThrough(() => {
    props.active = true
  })
  // The opposite case: the screen is active again, but it shows the home instead of the
  // conversation.
  await seenThrough(shell.backToHome)
  expect(await seenThrough(end)).toEqual([])
})

test('an unfinished automation stays while the user looks at a conversation', async () => {
  const { shell, button } = await openRoot(1300, { isDogfood: true })
  const automations = page.getByRole('button', { name: 'Automations', exact: true })
  const request = page.getByRole('textbox', { name: 'What should happen with your mail by itself?' })
  await automations.click()
  await request.fill('Star every letter about boats')
  // The request is never sent. Its text has to outlast both this key and the change from the home
  // to a conversation and back.
  await userEvent.keyboard('{Escape}')
  shell.openProject('bridge')
  await button('agent.header.backToHome').click()
  await automations.click()
  await expect.element(request).toHaveValue('Star every letter about boats')
})

test('notices show above the text field, however much text it contains', async () => {
  const { shell, button } = await openRoot(1000)
  showComponent(ToastHost)
  showToast({ text: 'Not sent', duration: 0 })
  // Measured anew at each poll, because both the notice and the field may still be moving.
  const bottomOf = () => page.getByText('Not sent').element().getBoundingClientRect().bottom
  const box = page.getByRole('textbox', { name: 'Message to the agent' })
  // Distances count from the top of the window: a notice that ends at 640 is free of a field that
  // begins at 700, but not of one that begins at 600.
  const isFree = () => bottomOf() < box.element().getBoundingClientRect().top
  await expect.poll(isFree).toBe(true)
  shell.openProject('bridge')
  await expect.element(button('agent.header.backToHome')).toBeVisible()
  // Four lines make the field taller, so a distance that was enough for one line may no longer be.
  await box.fill('One\nof\nmany\nlines')
  await expect.poll(isFree).toBe(true)
})

test('a rule is changed with the default agent, even if the user has chosen another one for conversations', async () => {
  const { shell, started } = await openRoot(1300, { isDogfood: true })
  // The name of this button ends with the chosen agent, as the check further down shows, so only
  // its beginning is matched.
  await page.getByRole('button', { name: /^Choose the agent/ }).click()
  await page.getByRole('button', { name: /^Drawing desk/ }).click()
  shell.enterChat({ seed: 'Draw a boat' })
  await expect.poll(started).toEqual([['Draw a boat', DESK.id]])
  shell.backToHome()
  // Proves that the choice still stands. Otherwise the missing agent in the second message could
  // come from a choice that was lost on the way.
  await expect.element(page.getByRole('button', { name: /^Choose the agent.*Drawing desk$/ })).toBeVisible()
  // Apart from the text, the session state is all that sets this call apart from the first one, so
  // it alone must lead to the default agent.
  shell.enterChat({ seed: 'Change the rule', createSessionState: { creator_mode: false } })
  await expect.poll(() => started()[1]).toEqual(['Change the rule', undefined])
})

test('with the keyboard alone, files open and close beside the conversation, and the focus is never lost', async () => {
  const { shell, button } = await openRoot(1300)
  shell.openProject('bridge')
  const open = button('agent.header.files')
  await expect.element(open).toBeVisible()
  const file = page.getByRole('button', { name: FILE.name })
  // Two ways to close the files: Escape, or stepping back from the file to the control before it
  // and pressing that.
  for (const leave of ['{Escape}', '{Shift>}{Tab}{/Shift}{Enter}']) {
    // The browser shows the focus only after a key press.
    await userEvent.keyboard('{Shift}')
    open.element().focus()
    await userEvent.keyboard('{Enter}')
    await expect.element(file).toHaveFocus()
    await userEvent.keyboard(leave)
    await expect.element(file).not.toBeInTheDocument()
    // The focused element has gone with the pane. The focus must return to the button that opened
    // it, or the next key press would start from nowhere.
    await expect.element(open).toHaveFocus()
  }

  button('agent.header.backToHome').element().focus()
  await userEvent.keyboard('{Enter}')
  // The button that was pressed disappears with the conversation, so the heading of the home takes
  // the focus.
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveFocus()

  button('agent.recents.collapse').element().focus()
  await userEvent.keyboard('{Enter}')
  // The buttons for hiding and showing the list replace each other, so each has to hand the focus
  // to the other.
  await expect.element(button('agentSidebar.conversationHistory')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('agent.recents.collapse')).toHaveFocus()
})

test.each([
  ['e-mail', 'Lamps', { kind: 'email', email: EMAIL, thread: [] }, /message_id=m2/],
  ['event', 'Review', { kind: 'calendar', event: EVENT }, /event_id=e1/],
] as const)(
  'a question that the agent has not received keeps its %s when the user returns to the home',
  async (_, title, attachment, told) => {
    const { shell, button, started } = await openRoot(1300)
    shell.requestAttach(attachment)
    const box = page.getByRole('textbox', { name: 'Message to the agent' })
    const chip = page.getByRole('button', { name: `Remove ${title}` })
    await expect.element(chip).toBeVisible()
    await box.fill('Is it urgent?')
    await userEvent.keyboard('{Enter}')
    await expect.poll(started).toHaveLength(1)
    await button('agent.header.backToHome').click()
    await expect.element(box).toHaveValue('Is it urgent?')
    await expect.element(chip).toBeVisible()
    await box.click()
    await userEvent.keyboard('{Enter}')
    await expect.poll(started).toHaveLength(2)
    // A visible chip does not prove that the attachment is sent again, so the second message
    // itself is searched for its id.
    expect(started().at(-1)?.[0]).toMatch(told)
  },
)

/** Takes an unfinished question about an event from the home into a new conversation. */
const takeHalfQuestionAlong = async () => {
  const root = await openRoot(1300)
  const { shell } = root
  shell.requestAttach({ kind: 'calendar', event: EVENT })
  const box = page.getByRole('textbox', { name: 'Message to the agent' })
  const chip = page.getByRole('button', { name: 'Remove Review' })
  await expect.element(chip).toBeVisible()
  await box.fill('Is it urgent?')
  shell.openProject('bridge')
  // The opened conversation has a text field of its own with the same name. Its empty value shows
  // that the home has been left before the new conversation is asked for.
  await expect.element(box).toHaveValue('')
  shell.newChat()
  await expect.element(box).toHaveValue('Is it urgent?')
  return { ...root, box, chip }
}

test('an unfinished question from the home keeps its event in a new conversation', async () => {
  const { box, chip, started } = await takeHalfQuestionAlong()
  await expect.element(chip).toBeVisible()
  await box.click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(started).toHaveLength(1)
  expect(started()[0]?.[0]).toMatch(/event_id=e1/)
})

test('an e-mail from another screen is not replaced by an event that was attached before', async () => {
  const { shell, started } = await openRoot(1300)
  shell.requestAttach({ kind: 'calendar', event: EVENT })
  const event = page.getByRole('button', { name: 'Remove Review' })
  await expect.element(event).toBeVisible()
  shell.openProject('bridge')
  // The event's chip has left with the home, so the e-mail below is attached while another
  // conversation is on screen.
  await expect.element(event).not.toBeInTheDocument()
  shell.requestAttach({ kind: 'email', email: EMAIL, thread: [] })
  await expect.element(page.getByRole('button', { name: 'Remove Lamps' })).toBeVisible()
  await page.getByRole('textbox', { name: 'Message to the agent' }).fill('Is it urgent?')
  await userEvent.keyboard('{Enter}')
  await expect.poll(started).toHaveLength(1)
  // The message must carry the e-mail that was asked for last, not the event that still waited on
  // the home.
  expect(started()[0]?.[0]).toMatch(/message_id=m2/)
})

test('an event that was removed from an unfinished question in a new conversation does not return on the home', async () => {
  const { box, chip, button, started } = await takeHalfQuestionAlong()
  await chip.click()
  await expect.element(chip).not.toBeInTheDocument()
  await button('agent.header.backToHome').click()
  // The text field has the same name and the same text on both screens. Without this wait, the
  // next check could pass in the conversation that is just being left.
  await expect.element(page.getByRole('region', { name: i18n.global.t('agent.home.title') })).toBeVisible()
  await expect.element(box).toHaveValue('Is it urgent?')
  await box.click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(started).toHaveLength(1)
  // No event at all may be mentioned, so the pattern leaves out the id.
  expect(started()[0]?.[0]).not.toMatch(/event_id/)
})
