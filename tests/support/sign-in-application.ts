// Runs the sign-in without windows: it takes links of the application's schemes from the system, and words such as
// `do login google` from later starts. What happens goes into the file "events" of its data folder.

import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { EnvProvider } from '#main/foundation/env-provider.ts'
import { initLogger } from '#main/foundation/logger.ts'
import { LOGIN_ENDPOINTS } from '#main/foundation/login-endpoints.ts'
import { applyUserDataOverride } from '#main/foundation/start-overrides.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { initMainI18n } from '#main/foundation/translations.ts'
import { getUserConfig } from '#main/foundation/user-config/store.ts'
import { DeepLinkService } from '#main/session/application-links.ts'
import { AuthService } from '#main/session/auth-service.ts'
import { parseLoginRequest } from '#main/session/sign-in-requests.ts'
import { appFacts } from '#platform/app-facts.ts'
import { openKeychain } from '#platform/keychain.ts'
import { openLinks } from '#platform/links.ts'
import { openMessageBus } from '#platform/message-bus.ts'
import { createShell } from '#platform/shell.ts'
import { claimInstance } from '#platform/single-instance.ts'

// Runs before the first use of the data folder, which the instance claim, the event notes and the
// keychain all read from `appFacts`.
applyUserDataOverride()
/**
 * Appends one JSON array per line, such as `["logout","expired"]`. The write is synchronous, so an
 * event is in the file before the next statement runs. An undefined part becomes null.
 */
const note = (...event: readonly unknown[]): void =>
  appendFileSync(join(appFacts.userDataFolder, 'events'), `${JSON.stringify(event)}\n`)

const environment = new EnvProvider(LOGIN_ENDPOINTS)
const launch = { variables: process.env, facts: appFacts }
const words = appFacts.arguments
const { debug, info, warn, error } = console
const log = { debug, info, warn, error }
const links = openLinks([environment.deepLinkScheme, environment.emailDeepLinkScheme], log)
const instance = await claimInstance({
  userDataFolder: appFacts.userDataFolder,
  arguments: words,
  // The links get the words of every later start, whatever they are. For `do login google`, `obey`
  // then receives `login` and `google`.
  onLaterStart: laterWords => {
    links.receive(laterWords, { startedTheApplication: false })
    if (laterWords[0] === 'do') void obey(laterWords.slice(1))
  },
})
// A start that does not get the instance ends here with code 0, before it has noted anything.
if (!instance) process.exit(0)
note('running', process.pid)
links.receive(words, { startedTheApplication: true })

initLogger({ logsDir: appFacts.logsFolder, level: 'debug' })
initMainI18n('en-US')
setTracker({ track: (name, properties) => note('tracked', name, properties) })
const sessionBus = openMessageBus('session')
const keychain = openKeychain({ userDataFolder: appFacts.userDataFolder, sessionBus, log })
// The session is restored further down, so the keychain has to be ready first.
await keychain.ready

const auth = new AuthService({
  environment,
  keychain,
  shell: createShell({ sessionBus, log }),
  // There is no window to ask in, so each question is noted and answered with its default button,
  // or button 0 without one.
  showMessageBox: async ({ title, defaultButton = 0 }) => {
    note('question', title)
    return { button: defaultButton, checked: false }
  },
  config: getUserConfig(),
  launch,
})
auth.on('Login', ({ email }) => note('login', email))
auth.on('Logout', ({ reason }) => note('logout', reason))

/**
 * Only a login notes a `result`. A logout shows through its own event, and words that make no
 * login request leave no trace.
 */
const obey = async ([order, provider, email]: readonly string[]): Promise<void> => {
  if (order === 'logout') return auth.logout()
  const request = parseLoginRequest({ provider, email })
  if (request) note('result', await auth.login(request))
}

const deepLinks = new DeepLinkService({ environment, links, shell: createShell({ sessionBus, log }), launch })
deepLinks.setAuthService(auth)
/**
 * Restoring starts before the links are registered but is awaited afterwards, so `ready` means
 * that both are done and carries what `loadSession` returned.
 */
const isRestored = auth.loadSession()
await deepLinks.register()
note('ready', await isRestored)
// Keeps the event loop occupied, so the process stays to receive later starts even if nothing else
// holds it open.
setInterval(() => {}, 60_000)
