/*
 * Lets a composer and a mail screen go through random writing under trouble, with a fixed seed so
 * that the choices can be repeated.
 */
import { expect, test } from 'vitest'
import { buildComposerHost } from './support/app/composer-window.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { writeInTrouble } from './support/app/troubled-writing.ts'
import { seededRandom } from './support/seeded-random.ts'

test('no text by the assistant gets into a draft or a mail unless the user accepts it, however it arrives', async () => {
  const [hostFolder, screen] = await Promise.all([
    buildComposerHost(),
    createMailScreen({ messagesPerMailbox: 3 }),
  ])
  await screen.signIn()
  // `npm run soak -- troubled-answers` does the same for longer, with other random choices.
  const done = await writeInTrouble(screen.app, hostFolder, screen.gmail.accountId, seededRandom(85), 12)
  // A run in which nothing was accepted or sent would have had no text to go wrong with.
  expect(done.accepted + done.sent).toBeGreaterThan(0)
})
