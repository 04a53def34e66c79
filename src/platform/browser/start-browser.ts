import { setTimeout as delay } from 'node:timers/promises'
import { WINDOW_CLASS } from '../process/app-facts.ts'
import type { WindowSystem } from '../system/window-system.ts'
import { type BrowserProcess, startBrowserProcess } from './browser-process.ts'
import { findBrowsers, NoBrowserError, OLDEST_BROWSER_VERSION } from './find-browser.ts'
import { handOver } from './hand-over.ts'
import { type ProfileOptions, prepareProfile, removeVisits } from './profile.ts'
import type { ProtocolSession } from './protocol.ts'

export type Browser = Readonly<{
  session: ProtocolSession
  version: string
  /** Shows the address in another application window, which appears as a new page of the session. */
  openWindow(address: string): Promise<void>
  /** Resolves when the browser has ended, for whatever reason. */
  ended: Promise<string>
  /** Resolves when no process is left. */
  close(): Promise<void>
}>

const UNWANTED_FEATURES = [
  // It requests each picture of a mail only over HTTPS, and the servers of many newsletters speak only HTTP.
  'AutoupgradeMixedContent',
  // With it the browser compiles the UI's scripts at each start, although it has stored the result.
  'BackgroundResourceFetch',
  // The UI reaches the main process over a loopback address.
  'LocalNetworkAccessChecks',
  // These three contact the browser's maker at each start, the first only where the maker's search engine is chosen.
  'AimEnabled',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'Translate',
  // Suggestions for an address bar that no window has: getting them ready takes half of the browser's start.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
]

/** An address that leads nowhere. Browsers refuse this port, and look for such a name on this computer alone. */
const NOWHERE = 'http://nowhere.localhost:9'

const FLAGS = [
  `--class=${WINDOW_CLASS}`,
  // No switch keeps the browser from asking its maker for accounts, for parts of its own and, as Chromium 150 does, for
  // push messages, so these addresses lead nowhere.
  `--component-updater=url-source=${NOWHERE}/`,
  `--gaia-config-contents=${JSON.stringify({ urls: { gaia_url: { url: NOWHERE } } })}`,
  `--gcm-checkin-url=${NOWHERE}`,
  `--gcm-mcs-endpoint=${NOWHERE}`,
  `--gcm-registration-url=${NOWHERE}`,
  '--disable-background-networking',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-pinch',
  '--disable-renderer-backgrounding',
  '--disable-sync',
  `--disable-features=${UNWANTED_FEATURES.join()}`,
  // Local storage reaches the disk after one second, not five: what the UI has stored there must outlast a crash.
  '--enable-aggressive-domstorage-flushing',
  // A page of another origin in a frame would take the focus, and with it what the user types beside it.
  '--enable-features=BlockingFocusWithoutUserActivation',
  '--hide-crash-restore-bubble',
  '--no-default-browser-check',
  '--no-first-run',
  // On a full disk the browser would otherwise complain about its profile in several dialogs.
  '--noerrdialogs',
  // A keyring that asks for its password would block every page. With this, cookies lie on the disk under a fixed key,
  // so the user's session must never be stored in one.
  '--password-store=basic',
]

/** The exit codes of a browser whose profile is in use: it has handed over to the running one, or refused to start. */
const PROFILE_IN_USE_CODES = [0, 21]

const START_LIMIT_MS = 30_000
const LOOK_MS = 1000
/** How long closing may take. On a busy machine a healthy browser still stores what the windows have written. */
const CLOSE_LIMIT_MS = 10_000

export type BrowserOptions = ProfileOptions &
  Readonly<{
    /** Receives each line that the browser prints. */
    onLine?: (line: string) => void
    /** Set for a browser that only prints and shows nothing on the screen. */
    isForPaper?: boolean
    /** Without it the browser chooses one itself. */
    windowSystem?: WindowSystem
  }>

/** Starts the browser without a window. It lives until `close`, also while no window is open. */
export const startBrowser = async (
  userDataFolder: string,
  { onLine, isForPaper = false, windowSystem, ...profileOptions }: BrowserOptions = {},
): Promise<Browser> => {
  const isHeadless = isForPaper || Boolean(process.env.VEDOVUD_HEADLESS)
  const debugPort = isForPaper ? undefined : process.env.VEDOVUD_DEBUG_PORT
  const profile = prepareProfile(userDataFolder, profileOptions)
  const flags = [
    `--user-data-dir=${profile}`,
    ...FLAGS,
    ...(isHeadless ? ['--headless=new'] : []),
    // By itself, the browser draws through X11 when a Wayland desktop was started from a text console.
    ...(windowSystem ? [`--ozone-platform=${windowSystem}`] : []),
    // Without this the main window does not fit into its screen.
    ...(isHeadless && !isForPaper ? ['--screen-info={1600x1000}'] : []),
    // The browser refuses to run its sandbox as root, and the second flag keeps it from complaining in every window.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
  const firstFlags = [
    ...flags,
    '--no-startup-window',
    ...(debugPort ? [`--remote-debugging-port=${debugPort}`] : []),
  ]
  const { program, browserProcess, version } = await startSupportedBrowser(program =>
    startBrowserProcess(program, firstFlags, onLine),
  )
  const { session, exit, end } = browserProcess

  return {
    session,
    version,
    async openWindow(address) {
      if (isHeadless) {
        await session.send('Target.createTarget', { url: address, newWindow: true })
        return
      }
      // Starting the browser again is the only way to open a window without tabs in the running one.
      const args = [...flags, `--app=${address}`]
      if (await handOver(profile, args)) return
      const messenger = startBrowserProcess(program, args)
      // If the running browser has ended, this process would become a browser itself.
      void exit.then(messenger.end)
      const { code, lastWords } = await messenger.exit
      if (code !== 0) throw new Error(`The browser opened no window: ${lastWords}`)
    },
    ended: exit.then(({ code, lastWords }) => `code ${code}: ${lastWords}`),
    async close() {
      const answered = session.send('Browser.close').catch(() => undefined)
      // A browser that hangs never answers, and must not keep the application from ending.
      await Promise.race([answered, delay(CLOSE_LIMIT_MS, undefined, { ref: false })])
      await end()
      removeVisits(profile)
    },
  }
}

/**
 * Starts the first browser that is new enough, since an old one would show an empty window. Only a running browser
 * tells its version without delay.
 */
const startSupportedBrowser = async (start: (program: string) => BrowserProcess) => {
  for (const program of findBrowsers()) {
    const started = await startWithProfile(() => start(program))
    if (Number(/\/(\d+)/.exec(started.version)?.[1]) >= OLDEST_BROWSER_VERSION) return { program, ...started }
    started.browserProcess.session.send('Browser.close').catch(() => undefined)
    await started.browserProcess.end()
  }
  throw new NoBrowserError(
    `No browser was found that can draw the windows. Install Chromium ${OLDEST_BROWSER_VERSION} or newer, but not as a snap, or name one in VEDOVUD_BROWSER.`,
  )
}

/**
 * Starts a browser, and tries again while the profile is in use: the browser of an application that was killed a moment
 * ago may still be ending.
 */
const startWithProfile = async (start: () => BrowserProcess) => {
  const limit = AbortSignal.timeout(START_LIMIT_MS)
  for (;;) {
    const browserProcess = start()
    const answer = await waitForVersion(browserProcess)
    if (answer) return { browserProcess, version: answer.product }
    const [{ code, lastWords }] = await Promise.all([browserProcess.exit, browserProcess.end()])
    if (limit.aborted || !PROFILE_IN_USE_CODES.includes(code ?? -1)) {
      throw new Error(`The browser that draws the windows did not start: ${lastWords || `code ${code}`}`)
    }
    await delay(200)
  }
}

/**
 * Waits for the browser's version, or returns null. On a busy machine the main process may load its own code for longer
 * than the limit and receive nothing meanwhile. So the limit is counted in short waits, and such a pause counts as one
 * of them.
 */
const waitForVersion = async ({ session }: BrowserProcess) => {
  const answer = session.send('Browser.getVersion').catch(() => null)
  for (let waitedMs = 0; waitedMs < START_LIMIT_MS; waitedMs += LOOK_MS) {
    const heard = await Promise.race([answer, delay(LOOK_MS, undefined, { ref: false })])
    if (heard !== undefined) return heard
  }
  return null
}
