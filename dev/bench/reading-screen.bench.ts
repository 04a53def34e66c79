// Measures a click on an unread line in the running application: the time until its cached body is shown, and
// until the unread count of the folder goes down.

import { closeAll } from '#tests/support/after-use.ts'
import { createMailScreen } from '#tests/support/app/mail-screen.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { median } from './compare.ts'

/**
 * Each round needs a message of its own, because a message that was opened before no longer lowers
 * the unread count. All of them are delivered before signing in, 9 for each kind of body. A round
 * then waits until the body is cached, installs a watch in the page, clicks the line and collects
 * the two times that the watch has measured.
 */
const ROUNDS = 9
const LONG_BYTES = 80_000
const ROW = `<tr><td style="color:#333;background:#fff;font-size:11pt"><p>The meeting moves to Thursday, see
  <a href="https://x.example/notes">the notes</a>.</p></td></tr>`
/**
 * Rounds up, so the long body has at least 80,000 characters of rows.
 */
const BODIES = {
  'A short letter': ROW,
  '80 KB of HTML': ROW.repeat(Math.ceil(LONG_BYTES / ROW.length)),
}

type ClickTimes = Readonly<{ bodyMs: number; badgeMs: number }>

/** Runs in the page. Measures from the next click to the frames that show the body and the new count. */
const watchNextClick = (markId: string) => `void (window.clickTimes = new Promise(resolve => {
  const readBadge = () => document.querySelector('nav .badge')?.textContent
  const badgeBefore = readBadge()
  addEventListener('pointerdown', async ({ timeStamp }) => {
    const until = isShown => new Promise(shown => {
      const look = () => isShown() ? setTimeout(() => shown(performance.now() - timeStamp)) : requestAnimationFrame(look)
      requestAnimationFrame(look)
    })
    const [bodyMs, badgeMs] = await Promise.all([
      until(() => document.querySelector('.body-frame')?.contentDocument?.querySelector('[title="${markId}"]')),
      until(() => readBadge() !== badgeBefore),
    ])
    resolve({ bodyMs, badgeMs })
  }, { once: true, capture: true })
}))`

/**
 * Shows the worst case beside the median: 10, 12 and 50 give "12 ms, at most 50 ms".
 */
const describe = (times: readonly number[]): string =>
  `${Math.round(median(times))} ms, at most ${Math.round(Math.max(...times))} ms`

try {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail } = screen
  const groups = Object.entries(BODIES).map(([name, rows]) => ({
    name,
    messages: Array.from({ length: ROUNDS }, (_, round) => {
      // The subject is unique, such as "A short letter 0". It serves to find the line, and as the
      // title inside the body it tells the watch that this message is shown and not the one
      // before.
      const subject = `${name} ${round}`
      const html = `<table>${rows}</table><p title="${subject}">Regards</p>`
      return gmail.deliver({ subject, written: { html, text: subject } })
    }),
  }))
  await screen.signIn()

  // Gives undefined while the message is not in the list yet, which counts as not cached.
  const readBodyState = (emailId: string) =>
    app.page().evaluate<boolean>(`vedovudBridge.mail
      .listWindowRead({ op: 'reload', accountId: '${gmail.accountId}', folderId: 'INBOX' })
      .then(({ data }) => data.emails.find(({ id }) => id === '${emailId}')?.hasFullBody)`)

  for (const { name, messages } of groups) {
    const times: ClickTimes[] = []
    for (const { id, subject } of messages) {
      await waitFor('the body to be cached', () => readBodyState(id))
      // This must come before the click, as it registers the listener and remembers the present
      // badge. The script's `void` lets the call return at once instead of waiting for a click
      // that has not happened.
      await app.page().evaluate(watchNextClick(subject))
      await screen.line(subject).click()
      // Waits until both the body and the badge have changed, so the next round starts from a
      // settled count.
      times.push(await app.page().evaluate<ClickTimes>('window.clickTimes'))
    }
    console.log(`${name}, from the click to the body: ${describe(times.map(({ bodyMs }) => bodyMs))}`)
    console.log(`  to the folder's badge: ${describe(times.map(({ badgeMs }) => badgeMs))}`)
  }
} finally {
  await closeAll()
}
