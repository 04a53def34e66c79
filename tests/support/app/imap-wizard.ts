import type { MailAccount } from '../mail-servers/mail-account.ts'
import type { TestApp } from './start-app.ts'

/** Not "localhost", because the form accepts only names with a dot. */
const HOST = 'mail.localhost'
const LOCAL_NAMES = new URL('../mail-servers/local-names.mjs', import.meta.url)

/** The environment with which the application finds the servers. */
export const wizardEnvironment = { NODE_OPTIONS: `--import=${LOCAL_NAMES}` }

type Servers = Readonly<Record<'imap' | 'smtp', Readonly<{ tlsPort: number }>>>

/** Operates the wizard with which a user connects a mailbox by its servers. */
export const imapWizard = ({ page }: Pick<TestApp, 'page'>) => {
  const wizard = () => page().getByRole('region', { name: /^(Connect a mailbox|Sign in again)/ })
  const button = (name: string) => wizard().getByRole('button', { name, exact: true })
  const field = (name: string) => wizard().getByLabel(name, { exact: true })
  const prepare = async () => {
    await button('Continue').waitFor()
    for (const item of await wizard().getByRole('checkbox').all()) await item.check()
    await button('Continue').click()
  }
  const fillServers = async ({ imap, smtp }: Servers) => {
    for (const [server, { tlsPort }] of Object.entries({ IMAP: imap, SMTP: smtp })) {
      await field(`${server} server`).fill(HOST)
      await field(`${server} port`).fill(`${tlsPort}`)
    }
  }
  return {
    wizard,
    button,
    field,
    prepare,
    fillServers,
    /** Opens the form in the open settings, and fills in everything except the password. */
    async fillForm({ address }: Pick<MailAccount, 'address'>, servers: Servers): Promise<void> {
      await page().getByRole('button', { name: 'Add mailbox' }).click()
      await page().getByRole('menuitem', { name: 'Any other mailbox (IMAP)' }).click()
      await wizard().getByRole('button', { name: 'With your own server settings' }).click()
      await prepare()
      await field('Address').fill(address)
      await fillServers(servers)
    },
    async tryPassword(typed: string): Promise<void> {
      await field('Password').fill(typed)
      await page().keyboard.press('Enter')
    },
  }
}
