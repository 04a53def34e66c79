import { EventEmitter } from 'node:events'
import { bindContext } from '#shared/bind-context.ts'
import type { LoginEndpointSwitch, LoginEntryMode } from '#shared/types/session.ts'
import type { AuthCollaborators, AuthContext, AuthEvent, Session } from './auth-context.ts'
import { revalidateSession } from './session-check.ts'
import {
  isProviderEnabled,
  startLogin,
  startLoginViaSelect,
  startLoginWithSso,
} from './sign-in/browser-sign-in.ts'
import { cancelLogin, noAttemptYet } from './sign-in/sign-in-attempt.ts'
import { handleCallback } from './sign-in/sign-in-callback.ts'
import { resolveLoginEntryMode, startRequestedLogin } from './sign-in/sign-in-requests.ts'
import { signOut } from './sign-out.ts'
import { openSlots, switchEndpoint } from './stored/endpoint-switch.ts'
import { restoreLateSession, restoreSession } from './stored/session-restore.ts'

export type AuthService = ReturnType<typeof createAuthService>

/** Signs the user in and out, and owns the session. */
export const createAuthService = (collaborators: AuthCollaborators) => {
  const events = new EventEmitter<AuthEvent>()
  const context: AuthContext = {
    ...collaborators,
    events,
    session: undefined,
    slots: openSlots(collaborators),
    attempt: noAttemptYet(),
    signOut: undefined,
    isAskingAboutForeignSignIn: false,
  }

  return Object.assign(events, {
    /** Returns the record itself, which a later check with the backend changes in place. */
    getSession: (): Session | null => context.session ?? null,
    getSessionId: (): string | null => context.session?.sessionId ?? null,
    isLoggedIn: (): boolean => context.session !== undefined,

    ...bindContext(context, {
      /** Called once at the start of the application, when the keychain is ready. */
      loadSession: restoreSession,
      revalidateAsync: revalidateSession,
      isProviderEnabled,
      /** Signs in in the way that fits the request of the sign-in screen. */
      login: startRequestedLogin,
      startLogin,
      startLoginViaSelect,
      startLoginWithSso,
      cancelLogin,
      /** Handles the link that comes back from the browser. */
      handleCallback,
    }),

    restoreLateSession(): void {
      // A sign-out handles the files itself.
      if (!context.signOut) restoreLateSession(context)
    },
    logout(): Promise<void> {
      context.signOut ??= signOut(context).finally(() => {
        context.signOut = undefined
      })
      return context.signOut
    },
    switchLoginEndpoint: async (endpointId: string): Promise<LoginEndpointSwitch> =>
      switchEndpoint(context, endpointId),
    /** Returns "sso" if only companies can sign in, and "select" if the user chooses on the backend's page. */
    getLoginEntryMode: async (): Promise<LoginEntryMode> =>
      isProviderEnabled(context, 'sso') ? 'sso' : resolveLoginEntryMode(context),
  })
}
