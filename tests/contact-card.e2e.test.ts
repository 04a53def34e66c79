/*
 * Follows a contact from a received message to its card and on into a new mail, and checks how a
 * window recovers from a crash. In the first test, one delivered mail supplies all the people, and
 * the card is opened once with the server and once without it. The second test stacks two things
 * to see that Escape closes them from the top down.
 */
import { expect, test } from 'vitest'
import { crashPage } from './support/app/crash-page.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { reloadPage } from './support/app/reload-page.ts'

declare const getSelection: () => { removeAllRanges(): void }

/**
 * The comma and the quotation marks also have a meaning in address lists, so this name would fall
 * apart if it were copied without care.
 */
const ADA = { name: 'Crane, "Ada"', address: 'ada@cranes.example' }
/**
 * The name looks like an address but differs from the real one, so a mix-up of the two becomes
 * visible in the pasted recipient.
 */
const BO = { name: 'bo@old.example', address: 'bo@cranes.example' }

test('a contact card shows the stored name and picture, and can address the next message', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail } = screen
  const page = app.page()
  // Ada is both sender and recipient, so four mentions make three different addresses, as the menu
  // entry says later.
  gmail.deliver({ subject: 'Panel', from: ADA, to: [gmail.owner, BO, ADA], cc: [] })
  await screen.signIn()
  await screen.line('Panel').click()
  const pane = screen.readingPane()
  const sender = pane.getByRole('button', { name: new RegExp(`<${ADA.address}>`) }).first()
  const card = page.getByRole('dialog', { name: ADA.name })
  const picture = card.locator('.has-photo img')

  await sender.click()
  await picture.waitFor()
  await page.keyboard.press('Escape')
  await card.waitFor({ state: 'detached' })

  // Without the server, the address book of this device answers.
  app.backend.faults.plan('POST /api/vu-zodar/contacts/search', { drop: 'before-effect' }, 999)
  await sender.click()
  // The card has finished its lookup once it is no longer busy, here with the server's answer
  // dropped.
  await expect.poll(() => card.getAttribute('aria-busy')).toBe('false')
  // This confirmation shows only for a moment.
  const confirmation = card.getByRole('button', { name: 'Address copied' }).waitFor()
  await Promise.all([confirmation, card.getByRole('button', { name: 'Copy address' }).click()])
  await page.keyboard.press('Escape')

  await page.evaluate(() => getSelection().removeAllRanges())
  await pane.getByRole('button', { name: BO.address }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy all 3 addresses' }).click()
  await page.getByRole('button', { name: 'New mail', exact: true }).click()
  const to = page.getByRole('combobox', { name: 'To', exact: true })
  await to.click()
  await page.keyboard.press('Control+v')
  const chips = page.locator('.recipient-chip')
  await expect.poll(() => chips.count()).toBe(3)
  expect(await chips.nth(1).innerText()).toContain(BO.address)

  await chips.nth(2).getByText(ADA.address).click()
  await card.getByRole('button', { name: 'Write' }).click()
  // "Write" leads to a message for Ada alone, so the three pasted recipients become one.
  await expect.poll(() => chips.count()).toBe(1)
})

test('a crashed window says so once, and then Escape closes one thing after the other', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  await screen.signIn()
  await crashPage(screen.app)
  const page = screen.app.page()
  const notice = page.getByRole('alertdialog', { name: 'Vedovud has reloaded this window' })
  await notice.waitFor()
  await page.keyboard.press('Escape')
  await notice.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'New mail', exact: true }).click()
  const subject = page.getByRole('textbox', { name: 'Subject' })
  await subject.waitFor()
  // The focus leaves the composer, so that the question mark opens the help instead of being typed
  // as text.
  await screen.listColumn().getByRole('treegrid').focus()
  await page.keyboard.press('?')
  const help = page.getByRole('dialog', { name: 'Keyboard shortcuts' })
  await help.waitFor()
  await page.keyboard.press('Escape')
  await help.waitFor({ state: 'detached' })
  expect(await subject.isVisible()).toBe(true)
  await page.keyboard.press('Escape')
  await subject.waitFor({ state: 'detached' })

  await reloadPage(screen.app)
  await screen.lines().first().waitFor()
  // An ordinary reload must not bring the notice back. The count is taken once the list is drawn,
  // since a page that is still empty would pass too.
  expect(await notice.count()).toBe(0)
})
