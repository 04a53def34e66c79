/*
 * Runs the shell store and the store of the file dialog against a controllable main process and a
 * local backend, and checks which files they show when addresses expire, answers come late or
 * fail, or the user changes. Tests hold or replace an answer, act in the meantime, and then look
 * at the state again. The side pane and the dialog go through the same three tests, by way of a
 * common `open` and `shown`. The later tests also let a scripted agent deliver files during its
 * turns.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { signedFiles } from '#local-backend/agent/signed-files.ts'
import { json } from '#local-backend/answers.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useAgentFileModalStore } from '../agent-file-modal-store.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { OPEN_FILE_TIMEOUT_MS } from '../files/open-attempt.ts'

/** A past conversation. */
const PROJECT = 'sample-bridge'
const [TEXT, OTHER_TEXT, DRAWINGS] = ['lamps.json', 'Care of the bridge.md', 'Drawings as built.pdf']

const openWindow = async () => {
  const conversations = await openConversations({ isLifelike: true })
  const { main, backend } = conversations
  // Makes the signed addresses invalid in the backend, while the lists that the stores have
  // already read still contain them.
  const expireAddresses = () => backend.store.of(signedFiles).expire()
  return {
    ...conversations,
    shell: useNativeAgentShellStore(),
    modal: useAgentFileModalStore(),
    expireAddresses,
    /** Lets the address expire after the files were listed and before the next one is read. */
    expireBeforeNextText(): void {
      // Removes itself before it answers, so that only one read meets an expired address and the
      // next one can succeed.
      const stop = main.intercept('homeFetchFileText', answer => {
        stop()
        expireAddresses()
        return answer()
      })
    },
  }
}

type OpenWindow = Awaited<ReturnType<typeof openWindow>>

/**
 * The conversation has to be open first, because the side pane takes the project from the chat.
 * The dialog gets it as an argument instead.
 */
const sidePane = ({ shell }: OpenWindow) => {
  shell.openProject(PROJECT)
  return {
    open: (name: string) => shell.openProducedFile({ name }),
    // Reads the store again on each call, so a test can compare the states before and after an
    // answer.
    shown: () => (shell.paneLoading ? 'loading' : shell.paneFile),
  }
}
const dialog = ({ modal }: OpenWindow) => ({
  open: (name: string) => modal.openProducedFile(PROJECT, { name }),
  shown: () => (modal.loading ? 'loading' : modal.file),
})

const PLACES = [
  { place: 'side pane', openPlace: sidePane },
  { place: 'dialog', openPlace: dialog },
]

test.for(PLACES)('an expired address is replaced once, in the $place', async ({ openPlace }) => {
  const opened = await openWindow()
  const { main, expireAddresses, expireBeforeNextText } = opened
  const { open, shown } = openPlace(opened)
  expireBeforeNextText()
  expect(await open(TEXT)).toBe('opened')
  const content = expect.stringContaining('{')
  expect(shown()).toMatchObject({ name: TEXT, projectId: PROJECT, kind: 'json', content })
  // Two reads with two different addresses show that the first address was refused and then
  // replaced. The file must carry the second one, because the first no longer works for a
  // download.
  const addresses = main.callsOf('homeFetchFileText').map(call => (call as { url: string }).url)
  expect([addresses.length, new Set(addresses).size]).toEqual([2, 2])
  expect(shown()).toHaveProperty('downloadUrl', addresses[1])

  expect(await open(DRAWINGS)).toBe('opened')
  expect(shown()).toMatchObject({ name: DRAWINGS, kind: 'pdf' })
  // A PDF is shown by its address alone. Its text is not read, so it adds nothing to the number of
  // calls below.
  expect(shown()).not.toHaveProperty('content')

  // This interception stays in place, so the replacement has expired too when it is read. The
  // store must then give up instead of asking for addresses without end.
  main.intercept('homeFetchFileText', answer => {
    expireAddresses()
    return answer()
  })
  expect(await open(TEXT)).toBe('unavailable')
  // Two reads for the first opening, none for the PDF and two for this attempt make 4.
  expect([shown(), main.callsOf('homeFetchFileText').length]).toEqual([null, 4])
})

test.for(PLACES)('a file that arrives too late does not open, in the $place', async ({ openPlace }) => {
  const opened = await openWindow()
  const { main, shell } = opened
  const { open, shown } = openPlace(opened)
  // Only these two functions are replaced, so the test can trigger the time limit itself while the
  // clock runs on normally.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const text = main.holdNext('homeFetchFileText')
  const opening = open(TEXT)
  // The answer now exists but is held back, so the time limit strikes in the middle of the read.
  await text.answered
  expect(shown()).toBe('loading')
  vi.advanceTimersByTime(OPEN_FILE_TIMEOUT_MS)
  expect([await opening, shown()]).toEqual(['timeout', null])
  text.release()
  // Another complete request gives the released text time to arrive. Without this wait, the check
  // could pass merely because the text was still on its way.
  await shell.refreshChatFiles(PROJECT)
  expect(shown()).toBeNull()
})

test.for(PLACES)('only the file that was requested last is shown, in the $place', async ({ openPlace }) => {
  const opened = await openWindow()
  const { main } = opened
  const { open, shown } = openPlace(opened)
  const text = main.holdNext('homeFetchFileText')
  const first = open(TEXT)
  await text.answered
  // Only the first read is held, so this one overtakes it.
  expect(await open(OTHER_TEXT)).toBe('opened')
  text.release()
  expect([await first, shown()]).toEqual(['superseded', expect.objectContaining({ name: OTHER_TEXT })])

  const later = main.holdNext('homeFetchFileText')
  const overtaken = open(TEXT)
  await later.answered
  // A request that fails still counts as the latest one. The file requested before it must not
  // appear in its place.
  expect([await open('gone.txt'), shown()]).toEqual(['unavailable', null])
  later.release()
  expect([await overtaken, shown()]).toEqual(['superseded', null])
})

test('a chat never shows the files of the previous one, and keeps its own after a failed request', async () => {
  const { main, shell } = await openWindow()
  shell.openProject(PROJECT)
  const roster = main.holdNext('homeProjectFiles')
  // Both calls begin while no answer has arrived, so they share one read. That is why only one
  // call is counted below.
  const readings = [shell.refreshChatFiles(PROJECT), shell.refreshChatFiles(PROJECT)]
  await roster.answered
  shell.newChat()
  roster.release()
  // Both callers receive the files, although `newChat` has made their refresh outdated. Only the
  // state of the new chat stays empty.
  expect((await Promise.all(readings)).map(files => files.length > 2)).toEqual([true, true])
  expect([shell.chatHasFiles, main.callsOf('homeProjectFiles').length]).toEqual([false, 1])

  shell.openProject(PROJECT)
  await shell.refreshChatFiles(PROJECT)
  const stop = main.intercept('homeProjectFiles', () => ({ success: false, error: { message: 'offline' } }))
  // The caller gets an empty list, but the files that were read before stay in the state.
  expect([await shell.refreshChatFiles(PROJECT), shell.chatHasFiles]).toEqual([[], true])
  stop()

  const late = main.holdNext('homeProjectFiles')
  // The name is not in the list, so the store asks for the list again. The chat changes during
  // that request.
  const opening = shell.openProducedFile({ name: 'not there yet.md' })
  await late.answered
  shell.newChat()
  late.release()
  expect(await opening).toBe('superseded')
})

test('the list of all files stays visible beside the chosen one', async () => {
  const { shell, expireAddresses } = await openWindow()
  shell.openProject(PROJECT)
  await shell.openBrowser(PROJECT)
  const [, drawings, lamps] = [OTHER_TEXT, DRAWINGS, TEXT].map(name =>
    shell.paneFiles.find(file => file.name === name),
  )
  if (!drawings || !lamps) throw new Error('The sample has lost its files')
  // The listed addresses stop working after the list was shown, so the selection needs a new one
  // to read the text.
  expireAddresses()
  const selecting = shell.selectBrowseFile(lamps)
  // Checked before the promise is awaited: the choice is marked at once, while its text is still
  // loading.
  expect([shell.paneSelectedName, shell.paneLoading]).toEqual([TEXT, true])
  await selecting
  const content = expect.stringContaining('{')
  expect(shell.paneFile).toMatchObject({ name: TEXT, projectId: PROJECT, content })

  // Not awaited, so that the next selection overtakes it. Its late end must change neither the
  // shown file nor the loading state.
  const overtaken = shell.selectBrowseFile(lamps)
  await shell.selectBrowseFile(drawings)
  await overtaken
  expect([shell.paneFile?.name, shell.paneLoading, shell.paneFiles.length > 2]).toEqual([
    DRAWINGS,
    false,
    true,
  ])
})

test('a file from an old list gets a new address', async () => {
  const { shell } = await openWindow()
  shell.openProject(PROJECT)
  // The list is read while the clock stands 46 minutes back, which is 46 × 60,000 = 2,760,000 ms.
  // Once the clock is restored, the list is that old without any waiting.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 46 * 60_000)
  await shell.openBrowser(PROJECT)
  now.mockRestore()
  const drawings = shell.paneFiles.find(({ name }) => name === DRAWINGS)
  if (!drawings) throw new Error('The sample has lost its files')
  await shell.selectBrowseFile(drawings)
  expect([shell.paneFile?.name, shell.paneLoading]).toEqual([DRAWINGS, false])
  // The pane has to show an address that the current list of the chat contains as well.
  expect(shell.chatFiles.map(({ downloadUrl }) => downloadUrl)).toContain(shell.paneFile?.downloadUrl)
})

test('a failure to list the files is reported, instead of showing an empty list', async () => {
  const { shell, main } = await openWindow()
  main.intercept('homeProjectFiles', async () => ({ success: false, error: 'offline' }))
  await shell.openBrowser(PROJECT)
  expect(shell.paneOpen).toBe(false)
  expect(useAppToast().toasts.value.map(({ text }) => text)).toEqual([
    'The files could not be loaded. Try again.',
  ])
})

test('a failure to read a listed file is reported, instead of showing an empty file', async () => {
  const { shell, main } = await openWindow()
  shell.openProject(PROJECT)
  await shell.openBrowser(PROJECT)
  const lamps = shell.paneFiles.find(file => file.name === TEXT)
  if (!lamps) throw new Error('The sample has lost its files')
  // Stays in place for the rest of the test, so a second attempt with a new address would fail
  // too.
  main.intercept('homeFetchFileText', async () => ({ success: false, error: { message: 'offline' } }))
  await shell.selectBrowseFile(lamps)
  expect(useAppToast().toasts.value.map(({ text }) => text)).toEqual([`“${TEXT}” could not be opened`])
})

test('a new chat becomes a conversation with its first message, and shows the files of its turn', async () => {
  const { agent, backend, open, shell, window } = await openWindow()
  agent.scenes.push({
    name: 'notes',
    play: turn => turn.deliver([{ path: 'Notes.md', content: 'Lamps at dusk' }]),
  })
  shell.newChat()
  const { sessionKey } = shell
  const conversation = open()
  conversation.startNew('notes')
  const projectId = await waitFor('the project', () => conversation.projectId.value)
  // Accepted because the chat is open and has no project yet. It also requests the files of the
  // project.
  shell.adoptChatProject(projectId)
  await waitFor('the file', () => shell.chatHasFiles)
  expect(await shell.openProducedFile({ name: 'Notes.md' })).toBe('opened')
  expect(shell.paneFile).toMatchObject({ projectId, content: 'Lamps at dusk' })

  // The chat already has a project, so another id is ignored. The key also stays the same, because
  // a conversation that gets its id is not a new session.
  shell.adoptChatProject(PROJECT)
  expect([shell.chatProjectId, shell.sessionKey]).toEqual([projectId, sessionKey])
  // A new chat has no title of its own, so the name has to come from its row in the recents, which
  // may arrive later.
  await waitFor('the title', () => shell.chatTitle === 'notes')

  // The server now refuses the list of projects, so the restarted window has to know the new
  // conversation without it.
  backend.faults.plan('GET /api/project/my', { answer: json({}, 503) }, 10)
  window.restartWindow()
  const restarted = useNativeAgentShellStore()
  await restarted.initRecents()
  expect(restarted.recents.map(({ id }) => id)).toContain(projectId)
})

test('a file that the agent delivers again shows its new text, even while the agent continues to work', async () => {
  const { agent, open, shell } = await openWindow()
  // `delivered` tells the test that the new text has arrived, and `held` keeps the turn running
  // until the test ends it.
  const [delivered, held] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  agent.scenes.push(
    { name: 'first notes', play: turn => turn.deliver([{ path: 'Notes.md', content: 'Lamps at dusk' }]) },
    {
      name: 'other notes',
      async play(turn) {
        await turn.deliver([{ path: 'Notes.md', content: 'Lamps at dawn' }])
        delivered.resolve()
        await held.promise
      },
    },
  )
  shell.newChat()
  const conversation = open()
  conversation.startNew('first notes')
  const projectId = await waitFor('the project', () => conversation.projectId.value)
  shell.adoptChatProject(projectId)
  await waitFor('the file', () => shell.chatHasFiles)
  await conversation.untilIdle()
  await shell.openBrowser(projectId)
  const [listed] = shell.paneFiles
  if (!listed) throw new Error('The list of files is empty')

  conversation.send('other notes')
  await delivered.promise
  // The turn has not ended, so the refresh that follows the end of a conversation cannot have
  // helped here.
  expect(await shell.openProducedFile({ name: 'Notes.md' })).toBe('opened')
  expect(shell.paneFile).toMatchObject({ content: 'Lamps at dawn' })

  held.resolve()
  await waitFor('the agent to rest', () => !shell.isGenerating(projectId))
  // `listed` is the entry from before the second delivery. Choosing it must still show the latest
  // text, not the one it was listed with.
  await shell.selectBrowseFile(listed)
  expect(shell.paneFile).toMatchObject({ content: 'Lamps at dawn' })
})

test('the next user sees no files of the previous one, even if one was still loading', async () => {
  const { main, shell, modal, window } = await openWindow()
  shell.openProject(PROJECT)
  await shell.openProducedFile({ name: TEXT })
  // Holds a text for the dialog and, below, a list for the chat, so that both stores have an open
  // request at the sign-out.
  const texts = [main.holdNext('homeFetchFileText')]
  const inDialog = modal.openProducedFile(PROJECT, { name: TEXT })
  await texts[0]?.answered
  const roster = main.holdNext('homeProjectFiles')
  const refresh = shell.refreshChatFiles(PROJECT)
  await roster.answered
  const { sessionKey } = shell

  window.signOut()
  const shown = () => [
    [shell.view, shell.chatProjectId, shell.chatFiles, shell.paneOpen],
    [modal.isOpen, modal.file],
  ]
  const nothing = [
    ['home', null, [], false],
    [false, null],
  ]
  // The state is empty at once, before any held answer is released. The same check after the
  // release shows that late answers do not bring the files back.
  expect(shown()).toEqual(nothing)
  for (const { release } of [...texts, roster]) release()
  expect(await inDialog).toBe('superseded')
  await refresh
  expect(shown()).toEqual(nothing)
  // Signing out raises the key instead of resetting it, so the next user cannot get the session
  // key of the previous one.
  expect(shell.sessionKey).toBeGreaterThan(sessionKey)
})
