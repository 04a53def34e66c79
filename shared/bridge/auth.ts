import type {
  LoginEndpointDescription,
  LoginEndpointSwitch,
  LoginEntryMode,
  LoginRequest,
  LoginResult,
  LoginStatusEvent,
  LogoutReason,
  PublicSession,
} from '#shared/types/session.ts'
import { event, operation, plainOperation } from './table.ts'

export type LoginEndpointList = Readonly<{
  endpoints: readonly LoginEndpointDescription[]
  currentId: string
}>

/** Who is signed in, and how somebody signs in. */
export const authTable = {
  /** Null when nobody is signed in. */
  getSession: plainOperation<[], PublicSession | null>(),
  getLoginEndpoints: operation<[], LoginEndpointList>(),
  getLoginEndpoint: plainOperation<[], LoginEndpointDescription>(),
  getLoginEntryMode: operation<[], LoginEntryMode>(),
  /**
   * Returns its result as it is, without a second `success` around it. Works only while nobody is signed in.
   */
  setLoginEndpoint: plainOperation<[endpointId: string], LoginEndpointSwitch>(),
  /**
   * Returns its result as it is, once the attempt has ended. The user has minutes to come back from the
   * browser.
   */
  login: plainOperation<[request?: LoginRequest], LoginResult>(),
  /** Returns whether there was an attempt to cancel. */
  cancelLogin: operation<[], boolean>(),
  logout: operation<[], true>(),
  /**
   * Returns once why the user was signed out, which may have happened before there was a window to show it.
   */
  consumeLogoutReason: plainOperation<[], LogoutReason | null>(),
  onLoginStatus: event<LoginStatusEvent>(),
  onLoggedOut: event<Readonly<{ reason: LogoutReason }>>(),
  onLoginEndpointChanged: event<LoginEndpointDescription>(),
} as const
