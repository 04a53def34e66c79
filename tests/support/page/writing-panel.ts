// Shows the assistant's writing panel in an editor, with a main process that answers as the test says.

import { expect, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { effectScope, h, shallowReactive, shallowRef } from 'vue'
import AiWritePanel from '#renderer/compose/ai-write/panel/ai-write-panel.vue'
import type {
  AiWriteAcceptPayload,
  AiWritePanelInputs,
  AiWritePanelMethods,
} from '#renderer/compose/ai-write/panel-contract.ts'
import { useAiWriteSession } from '#renderer/compose/ai-write/session/session.ts'
import type { AiWriteTrigger } from '#renderer/compose/ai-write/session/session-state.ts'
import type {
  AiDraftWriteEvent,
  AiDraftWriteStart,
  AiShortcut,
  ReplySuggestionRequest,
} from '#shared/types/ai-write.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { NetworkState } from '#shared/types/op-queue.ts'
import { openEditorAtCaret } from './editor-at-caret.ts'
import { exampleEmail } from './example-emails.ts'
import { openPageBridge } from './page-bridge.ts'
import { showComponent } from './show-component.ts'

/**
 * The conditional type takes the union apart, so Omit works on one event kind at a time. Applied
 * to the whole union, Omit would keep only the fields that all kinds share.
 */
export type PanelAnswer = AiDraftWriteEvent extends infer Event
  ? Event extends AiDraftWriteEvent
    ? Omit<Event, 'reqId'>
    : never
  : never

/**
 * Has no "|" in it, so a panel opened with it gets no saved range.
 */
export const PANEL_BODY = '<p>Hello Ida,</p><p>Kind regards</p>'

export const openWritingPanel = async ({
  trigger = 'toolbar' as AiWriteTrigger,
  body = PANEL_BODY,
  suggestions = ['Yes'] as readonly string[] | Promise<readonly string[]>,
  ownPrompts = [] as readonly AiShortcut[],
} = {}) => {
  const requests: AiDraftWriteStart[] = []
  const cancelled: string[] = []
  const asked: ReplySuggestionRequest[] = []
  const tracked: string[] = []
  const dictations: string[] = []
  // Kept in an object because the handler below reads `answer` at each request. A test can assign
  // another result here to let later starts fail.
  const start: { answer: IpcResult<true> } = { answer: { success: true, data: true } }
  const { push } = openPageBridge({
    agentLanguage: { get: () => ({ agentLanguage: 'de-DE', source: 'agent_i18n_set' }) },
    aiShortcuts: { list: () => ({ success: true, data: ownPrompts }) },
    aiDraftWrite: {
      start: request => {
        // Recorded before the answer is read, so a refused start counts as a request too, and
        // `ask` does not wait in vain.
        requests.push(request)
        return start.answer
      },
      cancel: ({ reqId }) => {
        cancelled.push(reqId)
        return { success: true, data: true }
      },
      fetchReplySuggestions: async request => {
        asked.push(request)
        // Awaited at each call, so a test can pass a pending promise and look at the panel while
        // the suggestions are still loading.
        return { success: true, data: { suggestions: await suggestions } }
      },
    },
    tracking: {
      event: name => {
        tracked.push(name)
        return { success: true, data: true }
      },
    },
    voice: {
      start({ sessionId }) {
        dictations.push(sessionId)
        return { success: true, data: true }
      },
      stop: () => ({ success: true, data: true }),
    },
    log: { forward: () => ({ success: true, data: true }) },
  })
  const editor = openEditorAtCaret(body)
  editor.style.inlineSize = '620px'
  // The session is created outside a component, so this scope owns its effects and ends them when
  // the test finishes.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const session = scope.run(() => useAiWriteSession(shallowRef(editor)))
  if (!session) throw new Error('No session')
  const panel = shallowRef<AiWritePanelMethods>()
  const accepted: AiWriteAcceptPayload[] = []
  // Spread inside the function that builds the panel, so it is read again at each render. Its
  // values replace the defaults listed before it, but not the two handlers listed after it.
  const inputs = shallowReactive<Partial<AiWritePanelInputs>>({})
  showComponent(() =>
    h(AiWritePanel, {
      ref: panel as never,
      session,
      editorElement: editor,
      mode: 'reply',
      showSuggestedPrompts: true,
      originalEmail: exampleEmail('m', '2026-03-12T10:24:00Z', { textBody: 'Are you free?' }),
      emailContext: { subject: 'Lunch', to: ['ida@x.example'], cc: [], bcc: [] },
      attachmentContextSources: [],
      getCursorContext: () => null,
      showSpaceOptout: false,
      ...inputs,
      onAccept: payload => accepted.push(payload),
      onClose: () => session.commit('close'),
    }),
  )
  // Cloned because the range of a selection is live and would change once the focus goes to the
  // prompt. A body without "|" gives null, and then `hasSelection` is false, as it is for a mere
  // caret.
  const range = body.includes('|') ? (getSelection()?.getRangeAt(0).cloneRange() ?? null) : null
  session.open({ trigger, savedRange: range, hasSelection: range?.collapsed === false })
  const prompt = page.getByRole('textbox', { name: /./ }).last()
  await expect.element(prompt).toBeVisible()
  // The ref is filled when the panel is mounted, so it is read only after the prompt has become
  // visible.
  const methods = panel.value
  if (!methods) throw new Error('No panel')
  return {
    editor,
    session,
    panel: methods,
    requests,
    cancelled,
    asked,
    tracked,
    accepted,
    inputs,
    start,
    prompt,
    tellNetworkState: (state: NetworkState) => push('mail', 'onOpsNetworkStateChanged', { state }),
    /** Sends a text as the dictation service does. The microphone itself records nothing. */
    async hear(text: string) {
      // An event needs the id of a running dictation, so this waits until the panel has started
      // one. The latest id counts if there were several.
      await expect.poll(() => dictations.length).toBeGreaterThan(0)
      push('voice', 'onEvent', { sessionId: dictations.at(-1) ?? '', type: 'transcription_delta', text })
    },
    async ask(words: string) {
      // Counted before Enter is pressed. Waiting for exactly one more request makes sure that a
      // following `answer` goes to this question and not to the one before.
      const count = requests.length
      await userEvent.fill(prompt, words)
      await userEvent.keyboard('{Enter}')
      await expect.poll(() => requests.length).toBe(count + 1)
    },
    answer: (...events: PanelAnswer[]) => {
      // Events go to the latest request. To test late events of an earlier one, a test has to push
      // them by other means than this function.
      const { reqId = '' } = requests.at(-1) ?? {}
      for (const event of events) push('aiDraftWrite', 'onEvent', { ...event, reqId } as AiDraftWriteEvent)
    },
  }
}
