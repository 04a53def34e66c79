// Measures the longest pause of the application's main loop in the first seconds after a sign-in with an
// empty cache. The mailboxes are Gmail, Outlook and an IMAP inbox of 30,000 messages.

import { setTimeout as pause } from 'node:timers/promises'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { startApp } from '#tests/support/app/start-app.ts'
import { createUserBrowser } from '#tests/support/desktop/user-desktop.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { ADDRESS, PASSWORD, startFilledDovecot } from './dovecot-inbox.ts'

/**
 * Runs the application as a separate process with a probe loaded into it, and reads the probe's
 * answers from the process output. The IMAP account is put into the backend's store before the
 * sign-in, so the sync that follows can include it. One answer is taken after a rest on the
 * sign-in page and one after the sync, and both are printed together.
 */
const IMAP_MESSAGES = 30_000
const AT_REST_MS = 3000
const SYNC_MS = 10_000

try {
  const { endpoint, authority } = await startFilledDovecot(IMAP_MESSAGES)
  const browser = createUserBrowser()
  const NODE_OPTIONS = `--import=${import.meta.resolve('./loop-probe.ts')}`
  // The authority that `startFilledDovecot` installs counts only in this process, so the
  // application gets it through its environment.
  const app = await startApp({
    environment: { ...browser.environment, NODE_OPTIONS, NODE_EXTRA_CA_CERTS: authority },
    sample: { messagesPerMailbox: 1000 },
  })
  const login = { address: ADDRESS, username: ADDRESS, password: PASSWORD, imap: endpoint, smtp: endpoint }
  const { accountId } = app.backend.store.of(imapAccounts).put(login)

  const readStops = () =>
    [
      ...app
        .process()
        .output()
        .matchAll(/longest_stop_ms:(\d+)/g),
    ].map(([, ms]) => ms)
  // Answers accumulate in the output, so the new one is found by its position: with two known
  // answers, it waits for index 2.
  const takeLongestStop = (): Promise<string | undefined> => {
    const known = readStops().length
    process.kill(app.process().processId, 'SIGUSR2')
    return waitFor('the answer of the probe', () => readStops()[known])
  }
  // While there is no data the comparison is `undefined > 0`, which is false, so the waiting goes
  // on.
  const hasImapRows = (): Promise<boolean> =>
    app.page().evaluate(`vedovudBridge.mail
      .listWindowRead({ op: 'reload', accountId: '${accountId}', folderId: 'INBOX' })
      .then(({ data }) => data?.geometry.total > 0)`)

  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  // This answer is dropped because it covers the start. The next one describes the rest alone only
  // if the probe begins anew after each answer.
  await takeLongestStop()
  await pause(AT_REST_MS)
  const atRestMs = await takeLongestStop()
  await browser.signIn(app, 'Mara Ellison')
  // Lasts at least `SYNC_MS`, and longer if the IMAP rows come late, so the measured span contains
  // their arrival.
  await Promise.all([pause(SYNC_MS), waitFor('the first rows of the IMAP inbox', hasImapRows)])
  console.log(`The main loop stood for ${await takeLongestStop()} ms at most, at rest for ${atRestMs} ms`)
} finally {
  await closeAll()
}
