/*
 * Checks what happens when a file or skill from a conversation is opened or added, using the real
 * file actions and stores over a simulated main process and backend. `openFiles` prepares the file
 * tests: the same action ends in the shell's pane on the agent's own screen, or in the modal when
 * the chat is embedded beside the mail. Tests then deliver files, make the project unreachable or
 * change the local state of a draft, and compare the file shown with the toasts and usage events.
 * The last test drives the skill actions on a live conversation instead.
 */
import { expect, test } from 'vitest'
import { computed, nextTick, shallowReactive, shallowRef } from 'vue'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { json } from '#local-backend/answers.ts'
import { dismissAllToasts } from '#renderer/core/toasts.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useAgentFileModalStore } from '../agent-file-modal-store.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { describeDeliveredFile } from '../cards/delivered-file.ts'
import { digestText, writeVedovudDraftBinding, writeVedovudTerminalContent } from '../drafts/draft-binding.ts'
import { markDraftTerminal } from '../drafts/end-states.ts'
import type { TranscriptBlock, TurnFile } from '../session/types.ts'
import type { ChatViewProps } from './chat-context.ts'
import { createSkillActions } from './install-skill.ts'
import { createFileActions } from './open-produced-file.ts'
import { useSlashCommands } from './prompt/slash-skills.ts'

/** A past conversation. */
const PROJECT = 'sample-bridge'
const DRAFT = { name: 'Answer.vedovud', path: 'drafts/Answer.vedovud', kind: 'vedovud' } as const

/**
 * `embedded` decides which store receives the file, so tests that run for both places read either
 * `modal.file` or `shell.paneFile`.
 */
const PLACES = [
  { place: 'on its own screen', inputs: {} },
  { place: 'beside the mail', inputs: { embedded: true } },
]

const openFiles = async (inputs: ChatViewProps, project: string | null = PROJECT) => {
  const { window, main, usageEvents, backend } = await openConversations({ isLifelike: true })
  const [shell, modal] = [useNativeAgentShellStore(), useAgentFileModalStore()]
  // Beside the mail, the shell has no project opened here. A test that needs both places at once
  // has to open it itself.
  if (project && !inputs.embedded) shell.openProject(project)
  const agentReceiver = shallowRef(() => {})
  const files = createFileActions({ inputs, projectId: shallowRef(project), agentReceiver }, { draft: null })
  return {
    shell,
    modal,
    window,
    main,
    // Writes to `PROJECT` even if `openFiles` was given another project or null.
    deliver: (path: string, content: string) =>
      backend.store.of(projectFiles).put(PROJECT, { path, content }),
    // Takes the same way as a delivered file: it is described first, and the description is what
    // gets opened. `openStep` skips this and passes only a name and the text the step recorded.
    open: async (file: TurnFile) => files.openProducedFile(describeDeliveredFile(file).file),
    openRenderResult: files.openRenderResult,
    /** Opens a file from the line of a step. */
    openStep: (name: string, content?: string) => files.openFile({ name, kind: 'file', content }),
    failures: () =>
      usageEvents().flatMap(([name, told]) => (name === 'agent_file_open_failed' ? [told] : [])),
  }
}

test.for(PLACES)(
  'a file of the conversation opens $place, and a missing one is reported',
  async ({ inputs }) => {
    const { shell, modal, window, open, failures } = await openFiles(inputs)
    const shown = () => (inputs.embedded ? modal.file : shell.paneFile)
    await open({ name: 'lamps.json', path: 'lamps.json' })
    expect(shown()).toMatchObject({ name: 'lamps.json', projectId: PROJECT })

    await open({ name: 'Gone.md', path: 'notes/Gone.md' })
    expect(window.toastTexts()).toEqual(['“Gone.md” could not be opened'])
    // The exact match also proves that neither the name nor the path of the file is reported.
    expect(failures()).toEqual([
      { kind: 'markdown', reason: 'unavailable', nested: true, has_snapshot: false },
    ])

    // The draft was not delivered to the project in this test, so the text that comes with it is
    // shown.
    await open({ ...DRAFT, content: 'as the agent wrote it' })
    expect(shown()).toEqual({ ...DRAFT, projectId: PROJECT, content: 'as the agent wrote it' })
    expect(window.toastTexts()).toHaveLength(1)
  },
)

const SCOPE = { projectId: PROJECT, path: DRAFT.path }
const FIRST_TEXT = 'as the agent wrote it'
/**
 * Ties the draft to a saved mail by the digest of its text. `saveAs('newer')` therefore does not
 * match `FIRST_TEXT`, which marks the agent's text as outdated.
 */
const saveAs = (text: string): void =>
  writeVedovudDraftBinding(SCOPE, {
    accountId: 'a1',
    platform: 'gmail',
    draftId: 'd1',
    messageId: 'm1',
    replyToMessageId: null,
    forwardFromMessageId: null,
    textDigest: digestText(text),
  })

// The last value of a row tells whether `FIRST_TEXT` may open. The two rows with terminal content
// differ in the list: it contains `FIRST_TEXT` in the one that opens, and only 'newer' in the one
// that is refused.
test.for([
  ['nobody has changed it', () => {}, true],
  ['this device has the newer text', () => writeVedovudTerminalContent(SCOPE, [FIRST_TEXT], 'newer'), true],
  ['it was saved with another text', () => saveAs('newer'), false],
  ['the newest words are not saved', () => writeVedovudTerminalContent(SCOPE, ['newer'], 'newest'), false],
  ['it was sent', () => markDraftTerminal(PROJECT, DRAFT.path, 'sent'), false],
] as const)(
  "without its project, a draft opens with the agent's text unless that would undo changes: %s",
  async ([, change, isOpened]) => {
    for (const { inputs } of PLACES) {
      // Both places run within one test, so a toast from the first round would otherwise be
      // counted in the second.
      dismissAllToasts()
      const { shell, modal, main, window, open } = await openFiles(inputs)
      // Fails the request for the project's files, so the current version of the draft cannot be
      // fetched.
      main.intercept('homeProjectFiles', () => ({ success: false, error: { message: 'offline' } }))
      change()
      await open({ ...DRAFT, content: FIRST_TEXT })
      const shown = inputs.embedded ? modal.file : shell.paneFile
      // When the draft is refused, no file is shown at all, so its content reads as undefined.
      expect([shown?.content, window.toastTexts()]).toEqual(
        isOpened ? [FIRST_TEXT, []] : [undefined, ['“Answer.vedovud” could not be opened']],
      )
    }
  },
)

// The second row is stricter here than for a delivered file: the same newer text on this device
// lets the draft open there, but not from a step.
test.for([
  ['it was sent', () => markDraftTerminal(PROJECT, DRAFT.path, 'sent')],
  ['this device has the newer text', () => writeVedovudTerminalContent(SCOPE, [FIRST_TEXT], 'newer')],
] as const)(
  'without its project, a draft with later changes does not open from a step: %s',
  async ([, change]) => {
    const { shell, main, window, openStep } = await openFiles({})
    main.intercept('homeProjectFiles', () => ({ success: false, error: { message: 'offline' } }))
    change()
    // The step names the file with the `/workspace/` prefix, while the changes are stored under
    // `drafts/Answer.vedovud`. The refusal shows that both lead to the same draft.
    openStep(`/workspace/${DRAFT.path}`, FIRST_TEXT)
    await expect.poll(window.toastTexts).toEqual(['“Answer.vedovud” could not be opened'])
    expect(shell.paneFile).toBeNull()
  },
)

test('the address of an older draft text is not used while the project cannot be reached', async () => {
  const { shell, main, deliver } = await openFiles({})
  deliver(DRAFT.path, FIRST_TEXT)
  await shell.refreshChatFiles(PROJECT)
  await shell.openBrowser(PROJECT)
  // Taken before the next delivery, so this entry still belongs to the older text.
  const listed = shell.paneFiles.find(({ path }) => path === DRAFT.path)
  if (!listed) throw new Error('The list lacks the draft')
  deliver(DRAFT.path, 'newer')
  main.intercept('homeProjectFiles', () => ({ success: false, error: { message: 'offline' } }))
  // The pane is read after the awaited call, so null means that the attempt opened nothing.
  expect([await shell.openProducedFile(DRAFT), shell.paneFile]).toEqual(['unavailable', null])
  await shell.selectBrowseFile(listed)
  expect(shell.paneFile?.content).toBe('')
})

test.for(PLACES)(
  'a step opens its own text $place, while drafts and files without a text open in their current version',
  async ({ inputs }) => {
    const { shell, modal, window, deliver, openStep } = await openFiles(inputs)
    const shown = () => (inputs.embedded ? modal.file : shell.paneFile)
    deliver('notes/plan.md', 'now')
    deliver('Answer.vedovud', 'as it was sent')
    openStep('/workspace/notes/plan.md', 'then')
    // No polling is needed: a text that the step brings along is shown at once. Without a text,
    // the current version has to be fetched first, hence the polls below.
    expect(shown()).toMatchObject({ content: 'then' })
    openStep('/workspace/notes/plan.md')
    await expect.poll(shown).toMatchObject({ content: 'now' })
    // The project has a version of this draft, so it wins over the text of the step, and the path
    // loses its `/workspace/` prefix.
    openStep('/workspace/Answer.vedovud', 'as the agent wrote it')
    await expect.poll(shown).toMatchObject({
      path: 'Answer.vedovud',
      projectId: PROJECT,
      content: 'as it was sent',
    })
    // The text of such a step is only a message about reading the file, so it must not be shown as
    // the content. The PDF opens through a download address instead.
    openStep('Drawings as built.pdf', 'PDF read successfully')
    await expect
      .poll(shown)
      .toMatchObject({ name: 'Drawings as built.pdf', downloadUrl: expect.stringContaining('http') })
    openStep('photo.png', 'Image read successfully')
    await expect.poll(window.toastTexts).toEqual(['“photo.png” could not be opened'])
    // With the project, changes would be written to a path where only the agent can write.
    openStep('/workspace/Unfinished.vedovud', 'as far as it is')
    // `toEqual` is needed here: `toMatchObject` would let an extra `projectId` pass.
    await expect.poll(shown).toEqual({
      name: 'Unfinished.vedovud',
      path: '/workspace/Unfinished.vedovud',
      kind: 'vedovud',
      content: 'as far as it is',
    })
  },
)

test("a draft that opens beside the mail closes on the agent's own screen, where it would keep its older text", async () => {
  const { shell, modal, deliver, open } = await openFiles({ embedded: true })
  deliver(DRAFT.path, 'as it is')
  // `openFiles` leaves this out for an embedded chat, but the same draft has to be open in both
  // places.
  shell.openProject(PROJECT)
  await shell.openProducedFile(DRAFT)
  // Another file beside the mail leaves the pane alone. Only opening the same draft there closes
  // it.
  await open({ name: 'lamps.json', path: 'lamps.json' })
  expect(shell.paneFile).toMatchObject({ content: 'as it is' })
  await open(DRAFT)
  expect([shell.paneOpen, modal.file?.content]).toEqual([false, 'as it is'])
})

test('files that cannot be shown open in the browser, and the user is told if there is no browser or no address', async () => {
  // Without a project, a file can be reached only through its own address or text.
  const { main, window, open, openRenderResult, failures } = await openFiles({ embedded: true }, null)
  const openUrl = 'https://files.example/photos.zip'
  await open({ name: 'photos.zip', path: 'photos.zip', openUrl })
  expect(main.callsOf('openFile')).toEqual([{ url: openUrl }])
  await open({ name: 'photos.zip', path: 'photos.zip' })
  await open({ name: 'notes.md', path: 'notes.md' })
  await open(DRAFT)
  // Set only now, because the first archive had to reach the browser.
  main.intercept('openFile', () => ({ success: false, error: { message: 'No browser' } }))
  await open({ name: 'plans.zip', path: 'plans.zip', openUrl })
  // In order: an archive without an address, two files that would need a project, and an archive
  // whose browser failed to open.
  expect(failures()).toMatchObject([
    { reason: 'no_url' },
    { reason: 'unavailable' },
    { reason: 'unavailable' },
    { reason: 'unavailable' },
  ])
  // One toast for each failure. This is counted before the render result below adds its own
  // notice.
  expect(window.toastTexts()).toHaveLength(4)

  openRenderResult({ url: '/agents?id=1', kind: 'slides' })
  await waitFor('the notice', () => window.toastTexts().some(text => text.includes('default browser')))
})

test('a delivered skill is added once, from the path in this conversation, until it is delivered again', async () => {
  const { open, main, window, backend } = await openConversations({ isLifelike: true })
  const conversation = open()
  conversation.startNew('skill')
  // The conversation must have finished its first turn before a skill is added from its project.
  await conversation.untilIdle()
  // On the agent's own screen, another conversation with a file of the same name is open.
  const shell = useNativeAgentShellStore()
  shell.openProject(PROJECT)
  shell.chatFiles = [
    { name: 'bridge-watch.skill', path: 'old/bridge-watch.skill' } as (typeof shell.chatFiles)[0],
  ]
  // Reactive, because `canInstallSkills` has to follow when the rule is no longer being edited.
  const rule = shallowReactive({ isEdited: true })
  const delivered = { name: 'bridge-watch.skill', path: 'bridge-watch.skill' }
  // Deliveries of the same file differ only in their key, which is how a new one can be told from
  // one already seen.
  const delivery = (key: string) => ({ type: 'turn-files', key, files: [delivered] }) as const
  const blocks = shallowRef<readonly TranscriptBlock[]>([delivery('first')])
  const skills = createSkillActions(
    { projectId: computed(() => conversation.projectId.value), inputs: { active: true }, blocks },
    () => rule.isEdited,
  )
  const { file } = describeDeliveredFile(delivered)
  const state = () => skills.skillInstallStates.get(file.name)
  const { commands, loadSlashSkills } = useSlashCommands()
  await loadSlashSkills()

  // While the rule is being edited, the call does nothing: it leaves no install state, and the
  // count of calls below does not include it.
  void skills.installSkill(file)
  expect([skills.canInstallSkills.value, state()]).toEqual([false, undefined])
  rule.isEdited = false
  const refusal = json({ detail: { code: 'gk_off', message: 'Off' } }, 403)
  // The planned refusal is used up by one request, so the next attempt succeeds without a reset.
  backend.faults.plan('POST /api/v1/skills/me/install-from-project', { answer: refusal })
  void skills.installSkill(file)
  await waitFor('the refusal', () => window.toastTexts().length === 1)
  // A refusal leaves no state behind, so the user can try again.
  expect([window.toastTexts(), state()]).toEqual([[expect.stringContaining('at the moment')], undefined])

  void skills.installSkill(file)
  // A second click while the first is still running must not add the skill twice. The two calls
  // counted below are the refused one and a single successful one.
  void skills.installSkill(file)
  await waitFor('the skill', () => state() === 'installed')
  expect(main.callsOf('skillInstallFromProject')).toHaveLength(2)
  await expect.poll(() => commands.value.map(({ name }) => name)).toContain('bridge-watch')
  expect([shell.view, shell.pendingSkillsManager]).toEqual(['home', 'sandbox:bridge-watch'])

  // Older messages are loaded above.
  blocks.value = [delivery('older'), ...blocks.value]
  await nextTick()
  expect(state()).toBe('installed')
  // A delivery after the known ones clears the state, so the new version can be added. The older
  // one put in front above did not.
  blocks.value = [...blocks.value, delivery('second')]
  await nextTick()
  expect(state()).toBeUndefined()

  backend.faults.plan('POST /api/v1/skills/me/install-from-project', { answer: refusal })
  const held = main.holdNext('skillInstallFromProject')
  const adding = skills.installSkill(file)
  // The answer exists by now but is held back, so the sign-out falls between the request and its
  // result.
  await held.answered
  window.signOut()
  // Read after the sign-out, so that only a toast caused by the late refusal could make a
  // difference. The same refusal did show one above, while the user was signed in.
  const toasts = window.toastTexts()
  held.release()
  await adding
  expect(window.toastTexts()).toEqual(toasts)
})
