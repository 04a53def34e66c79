import { describeLoginEndpoint, type EnvProvider } from '#main/foundation/env-provider.ts'
import { LOGIN_ENDPOINTS } from '#main/foundation/login-endpoints.ts'
import { QUESTION_FOLLOWS } from '#main/foundation/quit-draft-flush.ts'
import { t } from '#main/foundation/translations.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { Session } from '#main/session/auth-context.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import { parseLoginRequest } from '#main/session/sign-in/sign-in-requests.ts'
import type { LogoutReason, PublicSession } from '#shared/types/session.ts'
import { confirmLoss, confirmUnsentMail } from '../../lifecycle/lost-words-question.ts'
import type { AppWindows } from '../../windows/app-windows.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type AuthServices = Readonly<{
  auth: AuthService
  environment: Pick<EnvProvider, 'loginEndpoint' | 'loginEndpointId'>
  /** Resolves when it is known whether anybody is signed in. */
  sessionRestored: () => Promise<void>
  mailService: Pick<MailService, 'finishForSignOut'>
  appWindows: Pick<AppWindows, 'flushDrafts' | 'showMessageBox'>
}>

export const authHandlers = (services: AuthServices) => {
  const { auth, environment, sessionRestored, mailService, appWindows } = services
  let logoutReason: LogoutReason | null = null
  auth.on('Logout', ({ reason }) => {
    logoutReason = reason
  })
  auth.on('Login', () => {
    logoutReason = null
  })

  const mayLeave = async (): Promise<boolean> => {
    const { showMessageBox } = appWindows
    const { loss } = await appWindows.flushDrafts(QUESTION_FOLLOWS)
    if (loss && !(await confirmLoss(loss, showMessageBox, t('nav.signOut')))) return false
    // A user who accepts the loss of an unsent message is not asked again. The loss of a draft says nothing about
    // waiting mail.
    return mailService.finishForSignOut(async () => loss === 'send' || confirmUnsentMail(showMessageBox))
  }

  return {
    getSession: async () => {
      // The first window asks before that, and null would show the login screen to a signed-in user.
      await sessionRestored()
      const session = auth.getSession()
      return session && toPublicSession(session)
    },
    getLoginEndpoints: () =>
      answer(() => ({
        endpoints: LOGIN_ENDPOINTS.map(({ id }) => describeLoginEndpoint(id)),
        currentId: environment.loginEndpointId,
      })),
    getLoginEndpoint: () => environment.loginEndpoint,
    getLoginEntryMode: () => answer(() => auth.getLoginEntryMode()),
    setLoginEndpoint: (_window, endpointId) => auth.switchLoginEndpoint(endpointId),
    login: async (_window, request) => {
      const wanted = parseLoginRequest(request)
      return wanted ? auth.login(wanted) : { success: false, error: 'invalid_args' }
    },
    cancelLogin: () => answer(() => auth.cancelLogin()),
    logout: () =>
      answer(async () => {
        if (!(await mayLeave())) throw new Error('The user stays signed in')
        await auth.logout()
      }),
    consumeLogoutReason: () => {
      const reason = logoutReason
      logoutReason = null
      return reason
    },
  } satisfies HandlersOf<'auth'>
}

/** Names each field, so that no field that is added to the session later reaches a window by itself. */
const toPublicSession = (session: Session): PublicSession => ({
  dorovId: session.dorovId,
  email: session.email,
  userName: session.userName,
  loginAt: session.loginAt,
  gkVedovudSignatureInject: session.gkVedovudSignatureInject,
  gkAiInboxScheduleSend: session.gkAiInboxScheduleSend,
  gkLiveRoom: session.gkLiveRoom,
})
