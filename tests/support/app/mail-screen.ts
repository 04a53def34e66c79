// Starts the application, signed in as the sample user, with the Gmail inbox on screen.

import type { Locator } from 'playwright'
import { inject } from 'vitest'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import type { LocalBackend } from '#local-backend/server.ts'
import { REMOVAL_UNDO_TOAST_MS } from '#shared/mail/limits.ts'
import type { UserConfig } from '#shared/types/user-config.ts'
import type { OpenEmailRequest } from '#shared/types/window-start.ts'
import { createUserBrowser, openLink } from '../desktop/user-desktop.ts'
import { mailAccount } from '../mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from '../mail-servers/mail-credentials.ts'
import { connectOtherClient } from '../mail-servers/other-client.ts'
import { smtpServer } from '../mail-servers/smtp-server.ts'
import { startApp } from './start-app.ts'

export type MailScreen = Awaited<ReturnType<typeof createMailScreen>>

/**
 * Settings with which the assistant answers with plain texts. Without the version, its proposals would be switched on
 * again.
 */
export const PLAIN_TEXT_WRITING = { version: 6, aiWriteV2Enabled: false } as const

/** Starts the application, signs in, and waits for the first rows. */
export const startMailScreen = async (sample?: SampleOptions): Promise<MailScreen> => {
  const screen = await createMailScreen(sample)
  await screen.signIn()
  return screen
}

/** Starts the application at the login screen, for a test that fills a mailbox or plans a fault before `signIn`. */
export const createMailScreen = async (
  sample: SampleOptions = { messagesPerMailbox: 30 },
  environment: NodeJS.ProcessEnv = {},
  settings: Partial<UserConfig> = {},
  backend?: LocalBackend,
) => {
  const browser = createUserBrowser()
  // Only tests have the certificates of the mail servers, a script has none.
  const trust = process.env.VITEST && { NODE_EXTRA_CA_CERTS: inject('certificates').authority }
  const app = await startApp({
    environment: { ...browser.environment, ...trust, ...environment },
    sample,
    backend,
    // The assistant does not open by itself, because most tests of replies are not about it.
    settings: { aiWriteAutoOpenOnReply: false, aiWriteSpaceTrigger: false, ...settings },
  })
  const sampleMailboxes = app.backend.store.of(mailboxes)

  const listColumn = () => app.page().getByRole('region', { name: 'Messages' })
  const readingPane = () => app.page().getByRole('region', { name: 'Open message' })
  /** Finds the lines of messages and conversations, without the date headings. */
  const lines = () => listColumn().locator('[data-line-key]')

  return {
    app,
    browser,
    gmail: sampleMailboxes.of('gmail'),
    outlook: sampleMailboxes.of('outlook'),

    /** Finds a folder of the mailbox with this address, or of all mailboxes. */
    folder: (name: string, address = 'All mailboxes') =>
      app
        .page()
        .getByRole('navigation', { name: 'Folders' })
        .getByRole('group', { name: address })
        .getByTitle(name, { exact: true }),
    listColumn,
    listTitle: () => listColumn().getByRole('heading', { level: 2 }),
    lines,
    /** Finds a line by its text. Upper and lower case count: "Oak" is a subject, "oak" a word in many mails. */
    line: (text: string) => lines().filter({ hasText: new RegExp(RegExp.escape(text)) }),
    readingPane,
    /** Starts a forward of the open message. */
    async forwardOpenMessage(): Promise<void> {
      await readingPane().getByRole('button', { name: 'Forward', exact: true }).click()
      await app.page().getByRole('menuitem', { name: 'Forward', exact: true }).click()
    },
    body: () => readingPane().locator('.body-frame').contentFrame().locator('body'),

    /** Tells whether a line is on screen. Playwright also calls a line visible that is scrolled out of view. */
    async isInView(line: Locator): Promise<boolean> {
      const [box, list] = await Promise.all([
        line.boundingBox(),
        listColumn().getByRole('treegrid').boundingBox(),
      ])
      return Boolean(box && list && box.y >= list.y - 1 && box.y + box.height <= list.y + list.height + 1)
    },

    /** Adds an account before `signIn`: an empty mailbox on Dovecot, with another mail program logged in to it. */
    async addDovecotAccount(user = app.backend.store) {
      trustTestAuthority()
      const account = mailAccount()
      const { address, password } = account
      const smtp = await smtpServer(account)
      const endpoints = { imap: endpointOf(account, 'implicit'), smtp: endpointOf(smtp, 'implicit') }
      const { accountId } = user.of(imapAccounts).put({ address, username: address, password, ...endpoints })
      return { accountId, address, smtp, otherClient: await connectOtherClient(account) }
    },

    async signIn(name = 'Mara Ellison'): Promise<void> {
      await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
      const { ended } = await openLink(app, await browser.followPage(name))
      // Waits for the program that passes on the link, which starts slowly on a busy machine.
      await ended
      await lines().first().waitFor()
    },

    /**
     * Makes timers of this length last ten minutes, until the page is reloaded. Otherwise a busy machine could miss
     * what shows only briefly.
     */
    stretchTimers: (durationMs = REMOVAL_UNDO_TOAST_MS) =>
      app.page().evaluate(`{
        const start = setTimeout
        globalThis.setTimeout = (run, ms, ...args) => start(run, ms === ${durationMs} ? 600000 : ms, ...args)
      }`),

    /** Asks the e-mail store to open a message, as the search and the assistant do. */
    async requestOpenEmail(request: OpenEmailRequest): Promise<void> {
      const stores = "document.querySelector('#app').__vue_app__.config.globalProperties.$pinia.state.value"
      await app.page().evaluate(`${stores}.email.pendingOpenEmail = ${JSON.stringify(request)}`)
    },

    /** Clicks a notice, which the system reports by a link. */
    async clickNotification(target: Readonly<{ emailId?: string; accountId?: string }>): Promise<void> {
      const { ended } = await openLink(app, `vedovud://notif?${new URLSearchParams(target)}`)
      await ended
    },
  }
}

/** Starts the same user's application on another computer, at the login screen. */
export const createSecondDevice = ({ app }: Pick<MailScreen, 'app'>): Promise<MailScreen> =>
  createMailScreen(undefined, {}, {}, app.backend)
