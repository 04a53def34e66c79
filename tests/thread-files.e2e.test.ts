/*
 * Follows the attachments of an earlier message into a later one of the same conversation, where
 * they can be opened from the list of the conversation's files and from links in the quoted
 * header. The ids of the files are blanked in the page's store, so opening them first needs a read
 * of the message. That read is held back until both files are clicked, which shows whether the
 * clicks share one request.
 */
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'
import { READ } from './support/mailbox/open-reading.ts'

test('files of an earlier message open after a single request, and also from a quoted header', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail } = screen
  const { requests, faults } = app.backend
  // The name doubles as the id, which keeps the two files distinct.
  const files = ['plan.pdf', 'costs.xlsx'].map(filename => ({
    id: filename,
    filename,
    mimeType: 'application/pdf',
    size: 900,
  }))
  // Dated a minute back, so that it is clearly the older of the two messages.
  const first = gmail.deliver({ subject: 'The bridge', attachments: files, date: Date.now() - 60_000 })
  // The reply has no files itself and only names them in its quoted header, which the app turns
  // into links.
  const html = '<p>Thanks!</p><blockquote>From: Ben<br>Attachments: plan.pdf, costs.xlsx<br></blockquote>'
  const written = { html, text: '' }
  gmail.deliver({ subject: 'Re: The bridge', previous: first, written, attachments: [] })
  await screen.signIn()
  await screen.line('The bridge').click()
  const link = screen.body().getByRole('link', { name: 'costs.xlsx' })
  await link.waitFor()

  // Removes the ids of the files, as in the lists of some providers.
  await app.page().evaluate(`{
    const { email } = document.querySelector('#app').__vue_app__.config.globalProperties.$pinia.state.value
    const withoutId = entry => ({ ...entry, attachment: { ...entry.attachment, id: '' } })
    email.threadAttachments = email.threadAttachments.map(withoutId)
  }`)
  // Without an id the name is no longer a link, so this also confirms that the change has reached
  // the screen.
  await link.waitFor({ state: 'detached' })
  const held = Promise.withResolvers<void>()
  // While the answer is held, the second click comes before the first one can be served. Both
  // previews then have to come out of the same answer.
  faults.plan(READ, { heldUntil: held.promise })
  await screen.readingPane().getByRole('button', { name: '2 more files in this conversation' }).click()
  const rows = app.page().getByTestId('mail-detail-thread-attachment-chip')
  await rows.nth(1).waitFor()
  for (const row of await rows.all()) await row.click()
  await requests.waitFor(READ)
  held.resolve()
  // The first window is the main one and is skipped. Titles are sorted because the previews may
  // open in either order.
  const previewTitles = async () => {
    const previews = app.process().windows().slice(1)
    return (await Promise.all(previews.map(preview => preview.title()))).sort()
  }
  await expect.poll(previewTitles).toEqual(['costs.xlsx', 'plan.pdf'])
  // Two files of one message, but a single read.
  expect(requests.to(READ)).toHaveLength(1)

  // Opens another file than the last one, because a second click within a second would count as a double click.
  await screen.body().getByRole('link', { name: 'plan.pdf' }).click()
  await expect.poll(previewTitles).toEqual(['costs.xlsx', 'plan.pdf', 'plan.pdf'])
})
