/*
 * Mounts the list of delivered files in a browser, and checks the events that it sends to its
 * parent and the states that it shows. `show` passes reactive props and records three events in
 * mocks, so a test can change a prop after mounting and then compare the calls. The last two tests
 * leave the props alone: they mark drafts in the shared draft states or push a network state
 * through the page bridge, and expect the list to follow.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { clearDraftTerminal, draftTerminalState, markDraftTerminal } from '../drafts/end-states.ts'
import type { TurnFile } from '../session/types.ts'
import type { ProducedFile } from './delivered-file.ts'
import DeliveredFiles from './delivered-files.vue'

const fileOf = (path: string, more: Partial<TurnFile> = {}): TurnFile => ({
  name: path.split('/').at(-1) ?? '',
  path,
  ...more,
})

const show = (files: readonly TurnFile[]) => {
  // Shallow reactivity notices that a prop is replaced, not that a Set or Map inside it changes.
  // The tests therefore assign a new collection each time.
  const props = shallowReactive({
    files,
    projectId: 'project',
    allowSkillInstall: false,
    openingFiles: new Set<string>(),
    skillInstallStates: new Map<string, 'installing' | 'installed'>(),
    isDownloaded: ({ name }: TurnFile) => name.startsWith('known'),
  })
  const hear = { open: vi.fn(), install: vi.fn(), download: vi.fn() }
  showComponent(() =>
    h(DeliveredFiles, {
      ...props,
      onOpenFile: (file: ProducedFile) => hear.open(file.name, file.previewable),
      onInstallSkill: (file: ProducedFile) => hear.install(file.path),
      onDownloadSkill: (file: ProducedFile) => hear.download(file.path),
    }),
  )
  return { props, ...hear }
}

const card = (name: string) => page.getByRole('listitem').filter({ hasText: name })

beforeEach(() => openPageBridge({}))

test('a file opens from its whole card or its button, and ignores presses while it is opening', async () => {
  const { props, open } = show([fileOf('notes/Plan.md'), fileOf('Report.pptx')])
  // The corner of the card lies outside its buttons, so this press tests the card itself.
  await card('Plan').click({ position: { x: 4, y: 4 } })
  await card('Plan').getByRole('button', { name: 'Open' }).click()
  // The click above leaves the focus on Open. Shift+Tab moves it to the control before, where
  // Enter and Space each press once. With the two clicks, that makes the four calls expected
  // below.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter} ')
  expect(open.mock.calls).toEqual(Array(4).fill(['Plan.md', true]))

  // The parent component then says why this file does not open.
  await expect.element(card('Report').getByRole('button', { name: 'Open' })).toBeDisabled()
  await card('Report').getByRole('button', { name: 'Report.pptx' }).click()
  expect(open).toHaveBeenLastCalledWith('Report.pptx', false)

  open.mockClear()
  props.openingFiles = new Set(['Plan.md'])
  const opening = card('Plan').getByRole('button', { name: 'Opening…' })
  // Without `force`, the click would wait for the button to become enabled.
  await opening.click({ force: true })
  await card('Plan').click({ position: { x: 4, y: 4 } })
  expect(open).not.toHaveBeenCalled()
  await expect.element(card('Plan')).toHaveAttribute('aria-busy', 'true')
})

test('a skill can be added where that is allowed, and can always be downloaded', async () => {
  const { props, open, install, download } = show([fileOf('out/tides.skill'), fileOf('known.SKILL')])
  const tides = card('tides')
  await tides.click({ position: { x: 4, y: 4 } })
  // The one button is Download: a skill has no Open button, and adding is not allowed yet.
  expect(tides.getByRole('button').elements()).toHaveLength(1)
  await tides.getByRole('button', { name: 'Download' }).click()
  await card('known').getByRole('button', { name: 'Downloaded' }).click()
  expect(download.mock.calls).toEqual([['out/tides.skill'], ['known.SKILL']])

  props.allowSkillInstall = true
  await tides.getByRole('button', { name: 'Add to my skills' }).click()
  for (const [state, name] of [
    ['installing', 'Adding…'],
    ['installed', 'Added'],
  ] as const) {
    // The states are keyed by the file's name, not by its path "out/tides.skill". The forced
    // presses in both states must add no call to the single install.
    props.skillInstallStates = new Map([['tides.skill', state]])
    await tides.getByRole('button', { name }).click({ force: true })
  }
  expect(install.mock.calls).toEqual([['out/tides.skill']])
  expect(open).not.toHaveBeenCalled()
})

test('a draft shows whether it was sent or discarded, found by its path or its name alone, but never by the path of another folder', async () => {
  // Here the name is the whole path. The drafts from `fileOf` below are named without their
  // folder.
  const draft = (path: string) => fileOf(path, { kind: 'vedovud', name: path })
  show([
    draft('a/reply.vedovud'),
    fileOf('b/reply.vedovud', { kind: 'vedovud' }),
    fileOf('c/offer.vedovud', { kind: 'vedovud' }),
    fileOf('meeting.qorcal', { kind: 'qorcal' }),
  ])
  markDraftTerminal('project', 'a/reply.vedovud', 'sent')
  markDraftTerminal('project', 'offer.vedovud', 'scheduled')
  markDraftTerminal('project', 'meeting.qorcal', 'confirmed')
  // This mark belongs to another project, and "a/reply.vedovud" lies in another folder, so the
  // second row keeps no badge although the file names agree.
  markDraftTerminal('other', 'b/reply.vedovud', 'discarded')
  const badges = () =>
    page
      .getByRole('listitem')
      .elements()
      .map(item => item.querySelector('.chip')?.textContent.trim())
  await nextTick()
  expect(badges()).toEqual(['✓ Sent', undefined, '✓ Scheduled', '✓ Confirmed'])
  // Without a path, the name alone finds the draft.
  expect(draftTerminalState('project', { name: 'reply.vedovud' })).toBe('sent')
  clearDraftTerminal('project', 'a/reply.vedovud')
  await nextTick()
  expect(badges()[0]).toBeUndefined()
})

test('the state of a draft is requested again once the servers answer', async () => {
  const asked = vi.fn(() => ({ success: false, error: { message: 'offline' } }) as const)
  const { push } = openPageBridge({ nativeAgent: { homeProjectFiles: asked } })
  show([fileOf('reply.vedovud', { kind: 'vedovud' })])
  // The first request must be counted before the push, or the second could not be put down to the
  // network state.
  await expect.poll(() => asked.mock.calls.length).toBe(1)
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => asked.mock.calls.length).toBe(2)
})
