import type { Answer } from '#local-backend/answers.ts'
import type { LocalBackend } from '#local-backend/server.ts'
import { EnvProvider } from '#main/foundation/env-provider.ts'
import { createLoginEndpoints } from '#main/foundation/login-endpoints.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { initMainI18n } from '#main/foundation/translations.ts'
import { getUserConfig } from '#main/foundation/user-config/store.ts'
import type { AuthCallbackParams, AuthEvent } from '#main/session/auth-context.ts'
import { createAuthService } from '#main/session/auth-service.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { MessageBoxOptions } from '#platform/windows/message-box-types.ts'
import { afterUse } from './after-use.ts'
import { startBackend } from './local-backend.ts'
import { linkOnPage } from './sign-in-page.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { testKeychain } from './test-keychain.ts'

type Event = { [Name in keyof AuthEvent]: readonly [Name, ...AuthEvent[Name]] }[keyof AuthEvent]

type Question = Readonly<{ options: MessageBoxOptions; answer: (button: number) => void }>

/** Reads the parameters of a link to the application. */
const callbackOf = (link: string): AuthCallbackParams => Object.fromEntries(new URL(link).searchParams)

/** Opens the sign-in of one user on one computer, with a backend, a browser that follows pages, and a message box. */
export const openAuthWorld = async () => {
  const userDataFolder = temporaryFolder()
  appFacts.moveFolders({ userDataFolder, logsFolder: userDataFolder })
  const backend: LocalBackend = await startBackend()
  const tracked: [name: string, properties?: Readonly<Record<string, unknown>>][] = []
  initMainI18n('en-US')
  setTracker({ track: (...event) => void tracked.push(event) })
  afterUse(() => setTracker(undefined))

  /** Creates the sign-in service, as a start of the application does. */
  const start = (
    variables: Readonly<Record<string, string>> = {},
    { isPackaged = false, keychain = testKeychain, hasBrowser = true } = {},
  ) => {
    const facts = { ...appFacts, userDataFolder, isPackaged }
    const launch = { variables: { APP_ENV: 'localhost', ...variables }, facts }
    const pages: string[] = []
    const questions: Question[] = []
    /** The signed-in users at the times when drafts were stored. */
    const storedDrafts: (string | null)[] = []
    const auth = createAuthService({
      environment: new EnvProvider(createLoginEndpoints(backend.port), launch),
      keychain,
      shell: {
        openAddress: async address => {
          if (!hasBrowser) throw new Error('xdg-open failed with code 3')
          pages.push(address)
        },
      },
      showMessageBox: options =>
        new Promise(resolve => {
          questions.push({ options, answer: button => resolve({ button, checked: false }) })
        }),
      config: getUserConfig(),
      launch,
      storeDrafts: async () => void storedDrafts.push(auth.getSessionId()),
    })
    const events: Event[] = []
    auth.on('Login', (...payload) => events.push(['Login', ...payload]))
    auth.on('Logout', (...payload) => events.push(['Logout', ...payload]))
    auth.on('LoginStatus', (...payload) => events.push(['LoginStatus', ...payload]))
    return {
      auth,
      pages,
      questions,
      storedDrafts,
      events,
      statuses: () => events.flatMap(([name, payload]) => (name === 'LoginStatus' ? [payload.key] : [])),
    }
  }

  return { backend, userDataFolder, tracked, start }
}

/** Returns the parameters that the first link of a page would bring to the application. */
export const followPage = async (address: string): Promise<AuthCallbackParams> =>
  callbackOf(await linkOnPage(address))

/** Creates an answer that begins at once and ends when it is released. */
export const heldAnswer = (answer: Answer) => {
  const { promise, resolve } = Promise.withResolvers<void>()
  async function* body() {
    await promise
    yield String(answer.body ?? '')
  }
  return { answer: { ...answer, body: body() }, release: resolve }
}
