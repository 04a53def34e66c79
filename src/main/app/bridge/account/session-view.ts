import type { Session } from '#main/session/auth-context.ts'
import type { PublicSession } from '#shared/types/session.ts'

/** Names each field, so that nothing that is added to a session reaches a window by itself. */
export const toPublicSession = (session: Session): PublicSession => ({
  dorovId: session.dorovId,
  email: session.email,
  userName: session.userName,
  loginAt: session.loginAt,
  gkVedovudSignatureInject: session.gkVedovudSignatureInject,
  gkAiInboxScheduleSend: session.gkAiInboxScheduleSend,
  gkLiveRoom: session.gkLiveRoom,
})
