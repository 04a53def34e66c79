import { expect, test, vi } from 'vitest'
import type { ApplicationsFolder, MoveConflict } from '#platform/process/applications-folder.ts'
import type { MessageBoxAnswer, MessageBoxOptions } from '#platform/windows/message-box-types.ts'
import { AppLocation, type LocationSurroundings } from './app-location.ts'

const quiet = { debug() {}, info() {}, warn() {}, error() {} }

/**
 * Describes the machine of one test. Left out, the fields mean a writable place outside
 * Applications and a move that meets no conflict and succeeds.
 */
type Setting = Readonly<{
  bundlePath: string
  inApplications?: boolean
  writable?: boolean
  conflict?: MoveConflict
  moveFails?: boolean
  staysForUnsavedWords?: boolean
}>

/**
 * `changes` is spread last, so a test can replace any of the surroundings, even with undefined as
 * for a missing folder.
 */
const setUp = (setting: Setting, changes: Partial<LocationSurroundings> = {}) => {
  const events: string[] = []
  // Returned to the test as the same object that the setters write to, so a test can both read and
  // reset what was stored.
  const choices = { promptedAt: 0, neverAsk: false }
  const folder: ApplicationsFolder = {
    bundlePath: setting.bundlePath,
    containsApplication: () => setting.inApplications ?? false,
    async moveApplication(replaces) {
      if (setting.moveFails) throw new Error('No space left')
      // On a conflict the result is whatever the callback of the location decides, so a declined
      // replacement counts as a move that did not happen.
      return setting.conflict ? replaces(setting.conflict) : true
    },
  }
  const location = new AppLocation({
    isPackaged: true,
    folder,
    isWritable: () => setting.writable ?? true,
    variables: {},
    choices: () => ({
      getMoveToApplicationsPromptedAt: () => choices.promptedAt,
      setMoveToApplicationsPromptedAt: at => {
        choices.promptedAt = at
      },
      getMoveToApplicationsNeverAsk: () => choices.neverAsk,
      setMoveToApplicationsNeverAsk: value => {
        choices.neverAsk = value
      },
    }),
    // Flattens each event into one line and leaves out missing parts. A decline without a reason
    // becomes "app_location_declined dmg false", where the last word is `never_ask`.
    track: (name, { family, reason, never_ask }) =>
      void events.push([name, family, reason, never_ask].filter(part => part !== undefined).join(' ')),
    log: quiet,
    ...changes,
  })
  // The second callback tells whether the application may quit. It answers false when unsaved
  // words keep it open.
  location.quitAfterMove(
    () => void events.push('quit'),
    async () => !setting.staysForUnsavedWords,
  )
  return { location, events, choices }
}

/**
 * Gives the answers in order, then button 0 with the box unticked. The mock also records the
 * options of each call, from which a test reads the kinds of boxes.
 */
const answering = (...answers: MessageBoxAnswer[]) =>
  vi.fn(async (_options: MessageBoxOptions) => answers.shift() ?? { button: 0, checked: false })

test.each<[string, Setting, readOnly: boolean, family: string]>([
  ['the Applications folder', { bundlePath: '/Applications/V.app', inApplications: true }, false, 'unknown'],
  ['a disk image', { bundlePath: '/Volumes/V/V.app' }, true, 'dmg'],
  ['a quarantine copy', { bundlePath: '/Volumes/x/AppTranslocation/y/V.app' }, true, 'translocation'],
  ['a folder of others', { bundlePath: '/opt/V.app', writable: false }, true, 'unknown'],
  ['a folder of the user', { bundlePath: '/Users/u/V.app' }, false, 'unknown'],
])('where it runs from decides: %s', (_, setting, readOnly, family) => {
  const { location, events } = setUp(setting)
  expect(location.probeAppLocation()).toEqual({ readOnly, family, resolved: true })
  // An error from the updater makes the location read-only even where the probe found it writable.
  // The second call checks that repeating it adds no event: the probe and both calls together give
  // just one.
  location.latchReadOnlyFromUpdaterError()
  location.latchReadOnlyFromUpdaterError()
  expect([location.getAppLocationState().readOnly, events]).toEqual([
    true,
    [`app_location_detected ${family}`],
  ])
})

test('a developer can simulate every kind of read-only location', () => {
  const familyOf = (family?: string) => {
    // The location is not packaged here, and the variables alone choose the result. Without a
    // family it counts as "dmg".
    const variables = { VEDOVUD_DEV_FORCE_READONLY_VOLUME: '1', VEDOVUD_DEV_READONLY_FAMILY: family }
    const { location } = setUp({ bundlePath: '' }, { isPackaged: false, variables })
    return location.probeAppLocation().family
  }
  expect([undefined, 'translocation', 'unknown'].map(familyOf)).toEqual(['dmg', 'translocation', 'unknown'])
})

test('the offer is repeated after a week, but never after the user has declined it for good, even if they moved the application', async () => {
  const { location, events, choices } = setUp({ bundlePath: '/Volumes/V/V.app' })
  location.probeAppLocation()
  expect(await location.offerMoveToApplications(answering({ button: 1, checked: false }))).toBe(false)
  // The offer was declined a moment ago, so it is not due yet.
  expect(location.shouldPromptMove()).toBe(false)
  // The limit is inclusive: exactly 7 * 86_400_000 = 604_800_000 ms after the last offer it is due
  // again.
  expect(location.shouldPromptMove(choices.promptedAt + 7 * 86_400_000)).toBe(true)
  // Puts back the starting value, as if no offer had been made yet.
  choices.promptedAt = 0
  // Button 0 accepts the move while the ticked box forbids further offers. Both must take effect.
  expect(await location.offerMoveToApplications(answering({ button: 0, checked: true }))).toBe(true)
  expect(location.shouldPromptMove(Date.now() + 30 * 86_400_000)).toBe(false)
  expect(events).toEqual([
    'app_location_detected dmg',
    'app_location_prompted dmg',
    'app_location_declined dmg false',
    'app_location_prompted dmg',
    'app_location_succeeded dmg',
    'quit',
  ])
})

test('a move that fails reports the reason', async () => {
  // All cases share this box. The question about the conflict takes the one prepared answer,
  // button 1, and later boxes get the default.
  const box = answering({ button: 1, checked: false })
  const kept = setUp({ bundlePath: '/Volumes/V/V.app', conflict: 'existsAndRunning' })
  expect(await kept.location.moveToApplications(box)).toEqual({ moved: false, reason: 'conflict_declined' })
  const failing = setUp({ bundlePath: '/Volumes/V/V.app', moveFails: true })
  expect(await failing.location.moveToApplications(box)).toEqual({ moved: false, reason: 'error' })
  // A conflict asks with a warning, and a failed move is shown as an error. Both cases have run by
  // now, and the later ones are not counted.
  expect(box.mock.calls.map(([options]) => options.kind)).toEqual(['warning', 'error'])
  // The move itself succeeds here, but the application may not quit, which is reported as
  // "cancelled".
  const writing = setUp({ bundlePath: '/Volumes/V/V.app', staysForUnsavedWords: true })
  expect(await writing.location.moveToApplications(box)).toEqual({ moved: false, reason: 'cancelled' })
  expect([...kept.events, ...failing.events, ...writing.events]).not.toContain('quit')
  // Without an Applications folder the probe still resolves, as not read-only, and a move is
  // refused as unsupported.
  const elsewhere = setUp({ bundlePath: '' }, { folder: undefined })
  expect(elsewhere.location.probeAppLocation()).toMatchObject({ readOnly: false, resolved: true })
  expect(await elsewhere.location.moveToApplications(box)).toEqual({ moved: false, reason: 'unsupported' })
})
