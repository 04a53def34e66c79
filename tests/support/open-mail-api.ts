import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import { sessions } from '#local-backend/sessions.ts'
import { resetAuthFailureState } from '#main/mail-api/direct/auth-failure-gate.ts'
import type { CreateNativeMailRuntime } from '#main/mail-api/direct/direct-route.ts'
import { createEmailApiService } from '#main/mail-api/email-api-service.ts'
import { _resetFolderIdGateState } from '#main/mail-api/gates/folder-id-gate.ts'
import { resetMessageGoneGate } from '#main/mail-api/gates/message-gone-gate.ts'
import { afterUse } from './after-use.ts'
import { startBackend } from './local-backend.ts'

type Options = SampleOptions & Readonly<{ createRuntime?: CreateNativeMailRuntime }>

/** The client of the mail API for somebody who is signed in, with a backend and its mail behind it. */
export const openMailApi = async ({ createRuntime, ...sample }: Options = {}) => {
  const backend = await startBackend({ messagesPerMailbox: 150, ...sample })
  const sessionId = backend.store.of(sessions).open()
  const access = {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: (path: string) => backend.origins.default + path },
  }
  afterUse(() => {
    resetAuthFailureState()
    resetMessageGoneGate()
    _resetFolderIdGateState()
  })
  return {
    ...access,
    backend,
    mail: backend.store.of(mailboxes),
    api: createEmailApiService({ ...access, ...(createRuntime && { createRuntime }) }),
  }
}
