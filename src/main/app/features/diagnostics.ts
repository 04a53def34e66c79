/*
 * Connects the performance watch, the hang detectors and the log upload. Stalls of the main
 * process come from the watchdog and those of a page from `evidence`, and both request uploads
 * through the same function. The performance watch is shared by them and supplies the screen lock
 * and the time since the last stall. The power source is opened here and returned for other
 * subsystems, so it is closed only in the quit steps, after the watch that uses it has been
 * stopped.
 */
import { createAnrAutoUpload } from '#main/diagnostics/hangs/hang-auto-upload.ts'
import { classifyFocusTier } from '#main/diagnostics/hangs/hang-judges.ts'
import { AnrWatchdog } from '#main/diagnostics/hangs/hang-watchdog.ts'
import { createLongFrameHandler } from '#main/diagnostics/hangs/long-frames.ts'
import { PageHangEvidence } from '#main/diagnostics/hangs/page-hang-evidence.ts'
import {
  installRendererAnrWatch,
  type RendererHangWatch,
} from '#main/diagnostics/hangs/renderer-hang-watch.ts'
import { startSpanFlush, stopSpanFlush } from '#main/diagnostics/main-spans.ts'
import { PerfWatch } from '#main/diagnostics/performance-watch.ts'
import { type FeedbackParams, submitFeedback } from '#main/diagnostics/upload/feedback.ts'
import { LogUploadService } from '#main/diagnostics/upload/log-upload.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { openPower } from '#platform/system/power.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { isDogfoodUser } from '../bridge/gates.ts'
import { followVisibility, isWindowShown, readVisibility } from '../windows/page-visibility.ts'
import type { Core } from './core.ts'

/**
 * A function, so that the figures are read afresh whenever a gauge is due. The names follow the
 * heartbeat's style and are translated for the performance watch below.
 */
type MailGauges = () => Readonly<{ db_size_mb: number; op_queue_depth: number }>

/** Creates the services that observe how well the application runs, and that report problems to its makers. */
export const createDiagnostics = (core: Core, readMailGauges: MailGauges) => {
  const { appWindows, auth, config, device, sessionBus, systemBus, userInfo } = core
  const power = openPower({ sessionBus, systemBus })
  const perfWatch = new PerfWatch({ power, getSystemInfo: () => device.getSystemInfo(), track: trackEvent })
  perfWatch.setGaugeProvider(() => {
    const { db_size_mb: dbSizeMb, op_queue_depth: opQueueDepth } = readMailGauges()
    return { dbSizeMb, opQueueDepth }
  })

  // Has no token provider yet. It gets `auth` in the 'log upload' start step.
  const logUpload = new LogUploadService({ config })
  // The time since the last stall is computed at the moment of the question, against the current
  // clock, and not when this is set up.
  const { configureAnrAutoUpload, requestAnrAutoUpload } = createAnrAutoUpload({
    msSinceLastStall: () => perfWatch.msSinceLastStall(Date.now()),
    uploadLogs: (onProgress, options) => logUpload.uploadLogs(onProgress, options),
  })
  // A window can count as shown while the screen is locked, so the lock state is added to each
  // reading. The watchdog and the page watch share this function and therefore judge visibility
  // alike.
  const readWindow = (window: PlatformWindow) => readVisibility(window, perfWatch.isScreenLocked())
  const evidence = new PageHangEvidence({ perfWatch, track: trackEvent, requestAnrAutoUpload })
  const anrWatchdog = new AnrWatchdog({
    perfWatch,
    track: trackEvent,
    requestAnrAutoUpload,
    // Without a main window there is nothing to focus, so the tier is 'hidden'. Otherwise the
    // visibility is read at the time of the hang.
    mainFocusTier: () => {
      const window = appWindows.main()
      return window ? classifyFocusTier(readWindow(window)) : 'hidden'
    },
    // Looks at all windows, because another one can be visible while the main window is hidden or
    // closed.
    anyWindowVisible: () => appWindows.all().some(isWindowShown),
  })
  // Belongs to the main window that was opened last; opening another replaces it. Before the first
  // one it is `undefined`, and a pong or a lost page is then ignored.
  let mainWindowWatch: RendererHangWatch | undefined
  appWindows.events.on('mainOpened', window => {
    followVisibility(window)
    mainWindowWatch = installRendererAnrWatch(window, { evidence, readVisibility: readWindow })
  })
  // The watch stays with its window and only drops what it knew of the old page, so that a page
  // that no longer exists is not taken for one that hangs.
  appWindows.events.on('mainPageGone', () => mainWindowWatch?.forgetPage())

  return {
    services: {
      perfWatch,
      handleRendererLongFrame: createLongFrameHandler(evidence),
      submitFeedback: (params: FeedbackParams, tokenProvider: TokenProvider) =>
        submitFeedback(params, tokenProvider, { config }),
      handlePong: (window: PlatformWindow) => mainWindowWatch?.handlePong(window),
    },
    power,
    gauges: () => perfWatch.readHeartbeatStats(),
    start: [
      { name: 'performance watch', run: () => perfWatch.start() },
      { name: 'spans', run: startSpanFlush },
      {
        name: 'log upload',
        // The token provider is set before automatic uploads are configured, so that an upload
        // they start can already sign its requests. Dogfood membership is passed as a function
        // because the user can change later.
        run() {
          logUpload.setTokenProvider(auth)
          configureAnrAutoUpload({ isDogfood: () => isDogfoodUser(userInfo) })
        },
      },
    ],
    /** Started after the first screen is shown, because its thread takes time to load. */
    startWatchdog: [{ name: 'hang watchdog', run: () => anrWatchdog.start() }],
    /** Must run before the usage events end, so that the last figures are still sent. */
    quit: [
      { name: 'performance watch', run: () => perfWatch.stop() },
      { name: 'hang watchdog', run: () => anrWatchdog.stop() },
      { name: 'spans', run: stopSpanFlush },
      { name: 'power', run: () => power.close() },
      // Nobody waits for an upload after a hang.
      { name: 'log upload', run: () => logUpload.cancelUpload() },
    ],
  }
}
