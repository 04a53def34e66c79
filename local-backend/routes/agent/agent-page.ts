// The agent's page, which the application can embed. Only inside the application does the page have
// `vedovud`, which reads mail on the device.

import { escapeHtml } from '#shared/mail/plain-html.ts'
import { htmlDocument } from '../../http/html-page.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { userRoute } from '../../router.ts'
import type { SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'

const MOST_SHOWN = 5

/**
 * Each button submits the form, and `preventDefault` keeps the page from being reloaded. The
 * button's data attributes name the function of `vedovud` to call and hold its argument as JSON,
 * so the attribute names and functions here must agree with those in `mailLine`.
 */
const SCRIPT = `
  const shown = document.querySelector('article')
  document.querySelector('form').onsubmit = async event => {
    event.preventDefault()
    const { email, request } = event.submitter.dataset
    if (!window.vedovud) return void (shown.textContent = 'Only the application can show your mail here.')
    const { ok, data, error } = await vedovud[request](JSON.parse(email))
    if (!ok) shown.textContent = error.message
    else if (request === 'readEmail') shown.innerHTML = data.content
    else shown.textContent = data.bodyText ?? ''
  }
  window.vedovud?.onHostMessage(message => (shown.textContent = JSON.stringify(message)))
`

/**
 * The limit applies to each mailbox, so two mailboxes can give ten lines. `slice` keeps the order
 * of `mailbox.messages`, so the newest are shown only as long as that list begins with them.
 */
const newestMail = (store: UserStore) =>
  store.of(mailboxes).all.flatMap(mailbox =>
    mailbox.messages
      .filter(({ folderIds }) => folderIds.includes(mailbox.folderId('inbox')))
      .slice(0, MOST_SHOWN)
      .map(message => ({ message, accountEmail: mailbox.owner.address })),
  )

const mailLine = ({ message, accountEmail }: Readonly<{ message: SampleMessage; accountEmail: string }>) => {
  // JSON contains double quotes, which would end the `data-email` attribute early. The browser
  // undoes the escaping when the script reads `dataset`, so `JSON.parse` gets the original text.
  const email = escapeHtml(JSON.stringify({ accountEmail, emailId: message.id }))
  const button = (request: string, text: string) =>
    `<button data-request="${request}" data-email="${email}">${text}</button>`
  // The `li` needs no end tag, because HTML closes it at the next `li` or at the end of the list.
  return `<li>${escapeHtml(message.subject)} ${button('getEmailPreview', 'Preview')} ${button('readEmail', 'Read')} ${button('openEmail', 'Open')}`
}

export default [
  userRoute('GET /velmoraagent', (_request, store) =>
    htmlDocument(
      'Agent',
      'Here you ask the agent about your mail.',
      `<form><ul>${newestMail(store).map(mailLine).join('')}</ul></form><article></article><script>${SCRIPT}</script>`,
    ),
  ),
]
