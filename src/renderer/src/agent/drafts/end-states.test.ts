/*
 * Checks how the end state of a draft follows from the project's file texts, from marks set
 * earlier and from records in localStorage. A fake bridge serves the file list and the texts, and
 * collects what is written back. The last two tests cover the wait for a pending write and the
 * stored link between a file and its draft.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { useReturnedSends } from '#renderer/mail/returned-sends.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import {
  readVedovudDraftBinding,
  readVedovudTerminalContent,
  type VedovudDraftBinding,
  writeVedovudDraftBinding,
  writeVedovudTerminalContent,
} from './draft-binding.ts'
import { draftTerminalState, markDraftTerminal, probeDraftTerminalStates } from './end-states.ts'
import { awaitWriteBack, trackWriteBack } from './write-backs.ts'

beforeEach(() => {
  setActivePinia(createPinia())
  vi.stubGlobal('localStorage', createMemoryStorage())
  // Vitest runs the returned function after each test.
  return () => vi.unstubAllGlobals()
})

const DRAFT = '<vedovud-html>Hi</vedovud-html>'
const ended = (...words: readonly string[]): string =>
  [DRAFT, ...words.map(word => `<vedovud-${word}-at>2024-05-06</vedovud-${word}-at>`)].join('\n')
const action = (end = ''): string => `<qorcal-action>create</qorcal-action>${end}`

/** Opens a project with these texts, by path. Null stands for a file that cannot be read. Returns what is saved there. */
const openProject = (texts: Readonly<Record<string, string | null>>, beforeAnswer = () => {}) => {
  // The caller gets this same array, so it also shows saves that happen after openProject has
  // returned.
  const saved: unknown[] = []
  openPageBridge({
    nativeAgent: {
      projectFileSave(file) {
        saved.push(file)
        return { success: true, data: {} }
      },
      homeProjectFiles: () => ({
        success: true,
        data: Object.keys(texts).map(path => ({
          name: path.split('/').at(-1) ?? '',
          path,
          kind: 'txt',
          downloadUrl: path,
        })),
      }),
      homeFetchFileText({ url }) {
        const text = texts[url]
        // Runs after probeFile has noted the known state and before it gets the text, which is the
        // gap that a user's action can fall into.
        beforeAnswer()
        return typeof text === 'string'
          ? { success: true, data: text }
          : { success: false, error: { message: 'gone' } }
      },
    },
  })
  return saved
}

const probe = (...paths: readonly string[]) =>
  probeDraftTerminalStates(
    'p1',
    paths.map(path => ({ name: path, path, kind: path.endsWith('.vedovud') ? 'vedovud' : 'qorcal' })),
  )
const endOf = (path: string) => draftTerminalState('p1', { name: path, path })

test("reads the state of each draft from the project's files", async () => {
  // The order of the tags does not matter: sent wins over scheduled, and scheduled over discarded.
  const files = {
    'a.vedovud': ended('scheduled', 'discarded', 'sent'),
    'b.vedovud': ended('discarded', 'scheduled'),
    'c.vedovud': ended('discarded'),
    'd.vedovud': DRAFT,
    'e.vedovud': null,
    'f.qorcal': action('<qorcal-confirmed-at>2024-05-06</qorcal-confirmed-at>'),
    'g.qorcal': action(),
    'h.vedovud': `${ended('scheduled')}<vedovud-scheduled-action-id>cancelled</vedovud-scheduled-action-id>`,
  }
  openProject(files)
  // The scheduled send of h.vedovud has this id, so the draft counts as open again.
  useReturnedSends().add('cancelled')
  // With a mark on every file beforehand, an undefined result proves that the probe removed it,
  // and the result for the unreadable e.vedovud that it was kept.
  for (const path of Object.keys(files)) markDraftTerminal('p1', path, 'confirmed')
  await probe(...Object.keys(files), 'not-there.vedovud')
  expect(Object.keys(files).map(endOf)).toEqual([
    'sent',
    'scheduled',
    'discarded',
    undefined,
    'confirmed',
    'confirmed',
    undefined,
    undefined,
  ])
})

test('a sent draft stays sent while the project has its older text, and until the project has another one', async () => {
  const scope = { projectId: 'p1', path: 'in/a.vedovud' }
  // Both earlier texts lead to the sent one, so reading DRAFT from the project still yields the
  // end.
  writeVedovudTerminalContent(scope, ['first', DRAFT], ended('sent'))
  const saved = openProject({ [scope.path]: DRAFT })
  await probe(scope.path)
  expect(endOf(scope.path)).toBe('sent')
  expect(saved).toEqual([{ ...scope, content: ended('sent') }])
  // One added line break makes this a text that the record does not know. The probe then drops the
  // record, so even DRAFT finds nothing afterwards.
  openProject({ [scope.path]: `${DRAFT}\n` })
  await probe(scope.path)
  expect([endOf(scope.path), readVedovudTerminalContent(scope, DRAFT)]).toEqual([undefined, null])
})

test('a draft that the user finishes while the files are being read keeps its state', async () => {
  // The state changes from undefined to confirmed during the read, so the probe stops before it
  // would clear the mark.
  openProject({ 'a.qorcal': action() }, () => markDraftTerminal('p1', 'a.qorcal', 'confirmed'))
  await probe('a.qorcal')
  expect(endOf('a.qorcal')).toBe('confirmed')
})

test('opening a file waits until it has been written, whichever name refers to it', async () => {
  const write = Promise.withResolvers<void>()
  trackWriteBack('p1', 'in/a.vedovud', write.promise)
  const opened: string[] = []
  const open = (projectId: string, path: string | undefined, name = 'a.vedovud') =>
    awaitWriteBack(projectId, { name, ...(path && { path }) }).then(() => opened.push(`${projectId} ${path}`))
  const waiting = [open('p1', 'in/a.vedovud'), open('p1', undefined)]
  // Another folder, another project and another name do not match the pending write, so these
  // three open at once.
  await Promise.all([open('p1', 'out/a.vedovud'), open('p2', undefined), open('p1', undefined, 'b.vedovud')])
  expect(opened).toHaveLength(3)
  // A failed write ends the wait too, which brings the count from 3 to 5.
  write.reject(new Error('refused'))
  await Promise.all(waiting)
  expect(opened).toHaveLength(5)
})

test('the draft of a file is remembered, and a damaged record counts as none', () => {
  const scope = { projectId: 'p1', path: 'in/a.vedovud' }
  const binding: VedovudDraftBinding = {
    accountId: 'gmail-1',
    platform: 'gmail',
    draftId: null,
    messageId: 'm1',
    replyToMessageId: null,
    forwardFromMessageId: 'm0',
  }
  writeVedovudDraftBinding(scope, binding)
  expect(readVedovudDraftBinding(scope)).toEqual(binding)
  expect(readVedovudDraftBinding({ ...scope, path: 'a.vedovud' })).toBeNull()
  // A draftId of null is valid, as above, but a missing one is not.
  const { draftId: _, ...incomplete } = binding
  for (const damaged of [JSON.stringify(incomplete), '{', '[]']) {
    localStorage.setItem('vedovud.agentDraft:p1::in/a.vedovud', damaged)
    expect(readVedovudDraftBinding(scope)).toBeNull()
  }
  const nowhere = { ...scope, path: '' }
  writeVedovudDraftBinding(nowhere, binding)
  expect(readVedovudDraftBinding(nowhere)).toBeNull()
})
