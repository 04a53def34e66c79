import type { LoginStatusEvent } from '#shared/types/session.ts'

/** Why a sign-in has ended before a page was opened in the browser. */
export type SignInRefusal = Readonly<{
  status: LoginStatusEvent
  /** The result for the caller of the sign-in. */
  error?: string
  /** The properties of the usage event. */
  report?: Readonly<Record<string, string>>
}>
