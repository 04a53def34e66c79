import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import { sessions } from '#local-backend/sessions.ts'
import { resetAuthFailureState } from '#main/mail-api/direct/auth-failure-gate.ts'
import type { CreateNativeMailRuntime } from '#main/mail-api/direct/direct-route.ts'
import type { CredentialKeychain } from '#main/mail-api/direct/runtime/credential-store.ts'
import { NativeMailRuntime } from '#main/mail-api/direct/runtime/mail-runtime.ts'
import { createEmailApiService } from '#main/mail-api/email-api-service.ts'
import { _resetFolderIdGateState } from '#main/mail-api/gates/folder-id-gate.ts'
import { resetMessageGoneGate } from '#main/mail-api/gates/message-gone-gate.ts'
import { afterUse } from './after-use.ts'
import { startBackend } from './local-backend.ts'
import { testKeychain } from './test-keychain.ts'

export type MailApiOptions = SampleOptions &
  Readonly<{ keychain?: CredentialKeychain; createRuntime?: CreateNativeMailRuntime }>

/** Creates a runtime without the watcher for new mail, whose requests would disturb every test that takes a second. */
const createUnwatchedRuntime: CreateNativeMailRuntime = start => new NativeMailRuntime(start)

/** Opens the client of the mail API for a signed-in user, with a backend and its mail. */
export const openMailApi = async ({
  keychain = testKeychain,
  createRuntime = createUnwatchedRuntime,
  ...sample
}: MailApiOptions = {}) => {
  const backend = await startBackend({ messagesPerMailbox: 150, ...sample })
  const sessionId = backend.store.of(sessions).open()
  const access = {
    keychain,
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
    /** Returns the same access for the user of "Your own mail", who gets no sample data. */
    asOwnUser() {
      const ownSessionId = backend.users.own?.of(sessions).open() ?? null
      const ownAccess = { ...access, auth: { getSessionId: () => ownSessionId } }
      return { ...ownAccess, api: createEmailApiService(ownAccess) }
    },
    mail: backend.store.of(mailboxes),
    api: createEmailApiService({ ...access, createRuntime }),
  }
}
