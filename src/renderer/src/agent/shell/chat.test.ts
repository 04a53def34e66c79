/*
 * Checks how the shell store moves between the home and a chat: what a new chat takes over, when a
 * guard holds the user back, and which project an opened file belongs to. Each test starts with a
 * new Pinia, so no state passes from one to the next. The steps take effect synchronously, so the
 * store is read directly after each call.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test } from 'vitest'
import type { AgentAttachment } from '#renderer/core/ports/agent-attach-port.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'

const ATTACHMENT: AgentAttachment = {
  kind: 'email',
  email: { subject: 'Lamps', from: '', messageId: 'm1', threadId: '', platform: 'gmail', accountEmail: '' },
  thread: [],
}

beforeEach(() => setActivePinia(createPinia()))

test('a chat begins with its own first message, and the next one does not inherit it', () => {
  const shell = useNativeAgentShellStore()
  shell.requestAttach(ATTACHMENT)
  const { sessionKey } = shell
  shell.enterChat({ seed: 'Hello', displayText: 'Hi', skill: { slug: 'brief', displayName: 'Brief' } })
  expect(shell).toMatchObject({ view: 'chat', chatSeed: 'Hello', chatSeedDisplay: 'Hi', pendingAttach: null })
  shell.openFile({ name: 'a.md', content: 'part' })
  expect(shell.paneOpen).toBe(true)
  shell.openProject('p1')
  expect(shell).toMatchObject({
    chatSeed: '',
    chatSeedDisplay: null,
    chatSeedSkill: null,
    chatProjectId: 'p1',
  })
  // `enterChat` and `openProject` each raise the key by one, hence + 2.
  expect([shell.paneOpen, shell.sessionKey]).toEqual([false, sessionKey + 2])
})

test('a chat with unsaved work closes only after the user has agreed', () => {
  const shell = useNativeAgentShellStore()
  shell.openProject('p1')
  let leave = () => {}
  // Returning true keeps the user in the chat. The stored step lets the test act later as if the
  // user had agreed.
  const guard = (step: () => void) => {
    leave = step
    return true
  }
  const steps = [
    { step: () => shell.openProject('p2'), after: { view: 'chat', chatProjectId: 'p2' } },
    { step: () => shell.backToHome(), after: { view: 'home' } },
    { step: () => shell.requestAttach(ATTACHMENT), after: { view: 'home', pendingAttach: ATTACHMENT } },
    { step: () => shell.enterChat({ seed: 'Hello' }), after: { chatSeed: 'Hello', chatProjectId: null } },
  ]
  for (const { step, after } of steps) {
    // No guard is set at this point, because the previous round has removed it. Each round
    // therefore starts from the same chat.
    shell.openProject('p1')
    shell.openFile({ name: 'a.md', content: 'part' })
    shell.setChatLeaveGuard(guard)
    step()
    expect(shell).toMatchObject({ view: 'chat', chatProjectId: 'p1', chatSeed: '', pendingAttach: null })
    // The guard has to go first, because `leave` repeats the whole step, including its question to
    // the guard.
    shell.setChatLeaveGuard(null)
    leave()
    expect(shell).toMatchObject({ ...after, paneOpen: false })
  }
})

test('a deleted conversation closes without a question, even with unsaved work', () => {
  const shell = useNativeAgentShellStore()
  shell.openProject('p1')
  shell.setChatLeaveGuard(() => true)
  shell.leaveDeletedChat()
  // `newChat` asks the guard as well. If `leaveDeletedChat` had not removed it, the view would
  // still be the home.
  shell.newChat()
  expect(shell).toMatchObject({ view: 'chat', chatProjectId: null })
})

test('changes of an open file are saved in the open conversation, and those of a partial text are not saved', () => {
  const shell = useNativeAgentShellStore()
  const draft = { name: 'mail.vedovud', content: 'text', projectId: 'earlier' }
  shell.openFile(draft)
  // No conversation is open yet, and the id that came with the file is dropped.
  expect(shell.paneFile).not.toHaveProperty('projectId')
  shell.openProject('p1')
  shell.openFile(draft)
  expect(shell.paneFile).toHaveProperty('projectId', 'p1')
  shell.openFile({ name: 'notes.md', content: 'lines 3 to 5' })
  expect(shell.paneFile).not.toHaveProperty('projectId')
})
