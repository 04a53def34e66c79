// Finds out whether the application can update itself where it lies, and offers to move it. On macOS it cannot when it
// runs from its disk image, or from the copy that the system makes of a quarantined application.

import { accessSync, constants } from 'node:fs'
import { dirname } from 'node:path'
import { appFacts } from '#platform/process/app-facts.ts'
import {
  type ApplicationsFolder,
  applicationsFolder,
  type MoveConflict,
} from '#platform/process/applications-folder.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'
import { getLogger } from './logger.ts'
import { trackEvent } from './tracking/facade.ts'
import { t } from './translations.ts'
import { getUserConfig } from './user-config/store.ts'

/**
 * Seven days, 604,800,000 ms. `shouldPromptMove` uses `>=`, so an offer exactly that old may be
 * repeated.
 */
const MOVE_PROMPT_COOLDOWN_MS = 7 * 24 * 60 * 60 * 1000

/**
 * Serves both as the source of the `LocationFamily` type and as the list that the development
 * override is checked against, so a new name here extends both.
 */
const FAMILIES = ['dmg', 'translocation', 'unknown'] as const

export type LocationFamily = (typeof FAMILIES)[number]

export type AppLocationState = Readonly<{
  /** True when the application cannot replace itself where it lies. */
  readOnly: boolean
  /**
   * Can be 'unknown' even with `readOnly` true, for example when the folder around the application
   * is simply not writable.
   */
  family: LocationFamily
  /**
   * False until the first probe or latch has set the state. It does not go back to false
   * afterwards.
   */
  resolved: boolean
}>

export type MoveResult = Readonly<
  { moved: true } | { moved: false; reason: 'unsupported' | 'cancelled' | 'conflict_declined' | 'error' }
>

type LocationChoices = Readonly<{
  /**
   * Zero means that no offer has been made yet, and `shouldPromptMove` then skips the cooldown.
   */
  getMoveToApplicationsPromptedAt(): number
  setMoveToApplicationsPromptedAt(atMs: number): unknown
  getMoveToApplicationsNeverAsk(): boolean
  setMoveToApplicationsNeverAsk(value: boolean): unknown
}>

export type LocationSurroundings = Readonly<{
  isPackaged: boolean
  /**
   * When undefined, a probe without the override answers that updates are possible, and a move
   * ends with 'unsupported'.
   */
  folder: ApplicationsFolder | undefined
  isWritable: (folder: string) => boolean
  variables: Readonly<Record<string, string | undefined>>
  /**
   * A function, called at each offer. Building `appLocation` on import therefore does not read the
   * user's settings yet.
   */
  choices: () => LocationChoices
  track: (name: string, properties: Readonly<Record<string, unknown>>) => void
  log: Log
}>

export class AppLocation {
  readonly #surroundings: LocationSurroundings
  readonly #log: Log
  /**
   * Until the probe has run, the place counts as updatable, so no move is offered.
   */
  #state: AppLocationState = { readOnly: false, family: 'unknown', resolved: false }
  /**
   * Keeps 'detected' to one event per object, although the probe and the latch can both find the
   * place read-only.
   */
  #detectionReported = false
  #quit: (() => void) | undefined
  /**
   * Until `quitAfterMove` is called nothing objects to a move, and with `#quit` unset a successful
   * move leaves this process running.
   */
  #mayQuit = async (): Promise<boolean> => true

  constructor(surroundings: LocationSurroundings) {
    this.#surroundings = surroundings
    this.#log = surroundings.log
  }

  getAppLocationState(): AppLocationState {
    return this.#state
  }

  /** Only macOS has a folder to move to. */
  get canMove(): boolean {
    return this.#surroundings.folder !== undefined
  }

  /**
   * Sets how to quit after a move. The moved copy has been started by then, and runs once this process has ended. So
   * `mayQuit` is asked before the move.
   */
  quitAfterMove(quit: () => void, mayQuit: () => Promise<boolean>): void {
    this.#quit = quit
    this.#mayQuit = mayQuit
  }

  /** Called once at the start, before the updater asks. */
  probeAppLocation(): AppLocationState {
    const { isPackaged, folder, variables } = this.#surroundings
    // Must stand before the next branch, which answers false for every unpackaged run. A packaged
    // application ignores both variables.
    if (!isPackaged && variables.VEDOVUD_DEV_FORCE_READONLY_VOLUME === '1') {
      // A missing or misspelt family becomes 'dmg'.
      const family = FAMILIES.find(known => known === variables.VEDOVUD_DEV_READONLY_FAMILY) ?? 'dmg'
      this.#log.warn('[AppLocation] DEV override active read_only:true', { family })
      this.#resolve(true, family)
    } else if (!isPackaged || !folder) {
      this.#resolve(false, 'unknown')
    } else {
      const { readOnly, family } = this.#classify(folder)
      this.#log.info('[AppLocation] Probe done', { readOnly, family })
      this.#resolve(readOnly, family)
    }
    return this.#state
  }

  /** Called when an update has failed because the volume is read-only. */
  latchReadOnlyFromUpdaterError(): void {
    // The first finding stands, so repeated update failures neither log again nor change the
    // family.
    if (this.#state.readOnly) return
    this.#log.warn('[AppLocation] Latched read-only from updater error', { family: this.#state.family })
    // The family of the probe is kept. After a probe that gave false and 'unknown', the state
    // becomes true and 'unknown', and 'detected' is sent now.
    this.#resolve(true, this.#state.family)
  }

  shouldPromptMove(nowMs = Date.now()): boolean {
    const choices = this.#surroundings.choices()
    if (!this.#state.readOnly || choices.getMoveToApplicationsNeverAsk()) return false
    const promptedAt = choices.getMoveToApplicationsPromptedAt()
    // With an offer made on day 0, a call on day 6 gives false and one on day 7 gives true.
    return promptedAt === 0 || nowMs - promptedAt >= MOVE_PROMPT_COOLDOWN_MS
  }

  async offerMoveToApplications(showMessageBox: ShowMessageBox, window?: PlatformWindow): Promise<boolean> {
    if (!this.shouldPromptMove()) return false
    const choices = this.#surroundings.choices()
    // Stored before the box opens, so a second call while it is still open finds the cooldown
    // running. An offer whose move fails later counts as well.
    choices.setMoveToApplicationsPromptedAt(Date.now())
    this.#report('prompted')
    const answer = await showMessageBox(
      {
        kind: 'question',
        title: translateMoveMessage('title'),
        detail: translateMoveMessage('detail'),
        buttons: [translateMoveMessage('move'), translateMoveMessage('later')],
        checkBox: translateMoveMessage('neverAsk'),
      },
      window,
    )
    // Applies whichever button was pressed: someone who ticks the box and chooses to move is not
    // asked again either, even if that move fails.
    if (answer.checked) choices.setMoveToApplicationsNeverAsk(true)
    // The numbers follow the order of `buttons`: 0 is 'move', and anything else counts as
    // declined.
    if (answer.button !== 0) {
      this.#log.info('[AppLocation] Move declined', { neverAsk: answer.checked, family: this.#state.family })
      this.#report('declined', { never_ask: answer.checked })
      return false
    }
    return (await this.moveToApplications(showMessageBox)).moved
  }

  async moveToApplications(showMessageBox: ShowMessageBox): Promise<MoveResult> {
    const { folder } = this.#surroundings
    if (!folder) {
      this.#log.info('[AppLocation] Move unsupported on platform', { platform: process.platform })
      return this.#notMoved('unsupported')
    }
    // `moveApplication` only tells that nothing was moved. This flag, set in the callback, tells a
    // refused conflict from another cancellation.
    let declined = false
    const replaces = async (conflict: MoveConflict): Promise<boolean> => {
      const { button } = await showMessageBox({
        kind: 'warning',
        title: translateMoveMessage('conflictTitle'),
        detail: translateMoveMessage(conflict === 'existsAndRunning' ? 'conflictRunning' : 'conflictExists'),
        buttons: [translateMoveMessage('conflictContinue'), translateMoveMessage('cancel')],
      })
      // Written anew at each conflict, so the last answer decides the reason.
      declined = button !== 0
      this.#log.info('[AppLocation] Move conflict', { type: conflict, proceed: !declined })
      return !declined
    }
    try {
      // The order matters: if quitting is refused, the move is not started at all. `declined` is
      // still false then, which makes the reason 'cancelled'.
      if (!(await this.#mayQuit()) || !(await folder.moveApplication(replaces))) {
        const reason = declined ? 'conflict_declined' : 'cancelled'
        this.#log.warn('[AppLocation] Move not performed', { reason })
        return this.#notMoved(reason)
      }
    } catch (error) {
      // At most 160 characters of the message go to the log. An empty message becomes 'unknown'.
      // The tracked event carries just 'error'.
      const reason = messageOf(error).slice(0, 160) || 'unknown'
      this.#log.error('[AppLocation] Move threw', { reason })
      // Reported before the box is awaited, so the event does not depend on the user closing it.
      const failed = this.#notMoved('error')
      await showMessageBox({
        kind: 'error',
        title: translateMoveMessage('failedTitle'),
        detail: translateMoveMessage('failedDetail'),
        buttons: [translateMoveMessage('ok')],
      })
      return failed
    }
    this.#log.info('[AppLocation] Move succeeded', { family: this.#state.family })
    this.#report('succeeded')
    // Comes after the log line and the event, because the process may be on its way out from here
    // on.
    this.#quit?.()
    return { moved: true }
  }

  #classify(folder: ApplicationsFolder): Pick<AppLocationState, 'readOnly' | 'family'> {
    try {
      const { bundlePath } = folder
      // Goes first, so an application already in the right folder counts as updatable whatever its
      // path looks like.
      if (folder.containsApplication()) return { readOnly: false, family: 'unknown' }
      if (bundlePath.includes('/AppTranslocation/')) return { readOnly: true, family: 'translocation' }
      // A path such as '/Volumes/Example/Example.app' ends up here.
      if (bundlePath.startsWith('/Volumes/')) return { readOnly: true, family: 'dmg' }
      // An update replaces the bundle as a whole, so what counts is the folder around it: for
      // '/opt/tools/Example.app' that is '/opt/tools'.
      return { readOnly: !this.#surroundings.isWritable(dirname(bundlePath)), family: 'unknown' }
    } catch (error) {
      // A failed probe leans towards updatable. If an update then fails on a read-only volume,
      // `latchReadOnlyFromUpdaterError` corrects the state.
      this.#log.warn('[AppLocation] Probe failed, treating location as updatable', { reason: error })
      return { readOnly: false, family: 'unknown' }
    }
  }

  #resolve(readOnly: boolean, family: LocationFamily): void {
    // Set before the event is sent, because `#report` reads the family from the state.
    this.#state = { readOnly, family, resolved: true }
    if (!readOnly || this.#detectionReported) return
    this.#detectionReported = true
    this.#report('detected')
  }

  #notMoved(reason: Extract<MoveResult, { moved: false }>['reason']): MoveResult {
    // Every way of not moving is tracked as 'failed', a cancelled or unsupported move included.
    // The reason tells them apart.
    this.#report('failed', { reason })
    return { moved: false, reason }
  }

  /**
   * An error thrown by `track` ends as a warning. Otherwise it could, for instance, keep
   * `moveToApplications` from reaching the quit after a successful move.
   */
  #report(step: string, properties: Readonly<Record<string, unknown>> = {}): void {
    const name = `app_location_${step}`
    try {
      this.#surroundings.track(name, { family: this.#state.family, ...properties })
    } catch (error) {
      this.#log.warn('[AppLocation] Emit failed', { event: name, reason: error })
    }
  }
}

const translateMoveMessage = (name: string): string => t(`main.moveToApplications.${name}`)

/**
 * `accessSync` answers by throwing, which becomes false here. A folder that does not exist gives
 * false too.
 */
const isWritable = (folder: string): boolean => {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/**
 * The one instance for the running application. Its state stays unresolved until
 * `probeAppLocation` is called.
 */
export const appLocation = new AppLocation({
  isPackaged: appFacts.isPackaged,
  folder: applicationsFolder(),
  isWritable,
  variables: process.env,
  choices: getUserConfig,
  track: trackEvent,
  log: getLogger('main'),
})
