// Measures the decoding of messages, compared with the plain MIME parser on the same bytes.

import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { decodeMessages } from '#main/mail-api/direct/mime/decode-message.ts'
import type { FetchedRow } from '#main/mail-api/direct/mime/decoded-email.ts'
import { multipart, rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { compare } from './compare.ts'

const ACCOUNT = {
  account_id: 'imap-ada@mail.test',
  email: 'ada@mail.test',
  profile: 'custom',
  charset_hints: [],
}
const PARAGRAPH =
  'The meeting moves to Thursday, and the notes follow as soon as everybody has answered. '.repeat(4)

/**
 * Neighbouring numbers form a conversation: uid 7 answers 6 and refers to 5 and 6. The three hops
 * add two lines each, and the folded Received lines and the encoded sender name give the decoder
 * work beyond splitting lines.
 */
const headerOf = (uid: number): Buffer =>
  rawMail(
    ...[1, 2, 3].flatMap(hop => [
      `Received: from relay${hop}.mail.test (relay${hop}.mail.test [192.0.2.${hop}])`,
      `\tby mx.mail.test with ESMTPS id ${uid}; Tue, 5 Mar 2024 09:00:0${hop} +0100`,
    ]),
    `DKIM-Signature: v=1; a=rsa-sha256; d=mail.test; s=one; b=${'Ab3d'.repeat(80)}`,
    `From: =?UTF-8?Q?Zo=C3=AB_Sender?= <sender${uid}@mail.test>`,
    'To: Ada Lovelace <ada@mail.test>, bob@mail.test',
    `Subject: Re: Notes of meeting ${uid}`,
    'Date: Tue, 5 Mar 2024 09:00:00 +0100',
    `Message-ID: <${uid}@mail.test>`,
    `In-Reply-To: <${uid - 1}@mail.test>`,
    `References: <${uid - 2}@mail.test> <${uid - 1}@mail.test>`,
    'MIME-Version: 1.0',
  )

const BODY = multipart(
  'alternative',
  rawMail('Content-Type: text/plain; charset=utf-8', '', ...Array<string>(10).fill(PARAGRAPH)),
  rawMail('Content-Type: text/html; charset=utf-8', '', ...Array<string>(10).fill(`<p>${PARAGRAPH}</p>`)),
)

const headerRows = Array.from({ length: 10_000 }, (_, uid) => ({ uid, headers: rawMail(headerOf(uid)) }))
/**
 * These rows carry `source` and no `headers`, the other way round from `headerRows`. There are
 * fewer of them, which does not distort the result, because `timeEach` divides by the number of
 * rows.
 */
const wholeRows = Array.from({ length: 500 }, (_, uid) => ({
  uid,
  source: Buffer.concat([headerOf(uid), BODY]),
}))

/**
 * Gives the time per row, so 50 ms for 10,000 headers becomes 0.005 ms. `rows` must not be empty
 * and must be the same rows that `work` handles.
 */
const timeEach = (rows: readonly FetchedRow[], work: () => Promise<unknown>) => async () => {
  const start = performance.now()
  await work()
  return (performance.now() - start) / rows.length
}

const delays = monitorEventLoopDelay({ resolution: 1 })
/**
 * All calls share one histogram, so it is emptied first, or an earlier pause would count again.
 * Its values are nanoseconds: a maximum of 12,400,000 is printed as 12 ms.
 */
const printLongestPause = async (what: string, rows: readonly FetchedRow[]): Promise<void> => {
  delays.reset()
  delays.enable()
  // The monitor only starts to count at its first tick.
  await sleep(10)
  await decodeMessages(rows, 'INBOX', 1, ACCOUNT)
  delays.disable()
  console.log(`Longest standstill of the main loop, ${what}: ${Math.round(delays.max / 1e6)} ms`)
}
// Has to stay the first decoding in this process, since the cost of loading shows up only once.
await printLongestPause('first headers, which load the decoder', headerRows.slice(0, 1000))
await printLongestPause('further headers', headerRows)

/**
 * A static import would run before the first standstill is measured, and anything the decoder
 * shares with this parser would then already be loaded.
 */
const { simpleParser } = await import('mailparser')
const kinds: Record<string, readonly FetchedRow[]> = { 'A header': headerRows, 'A whole message': wholeRows }
for (const [what, rows] of Object.entries(kinds)) {
  const parsePlainly = async () => {
    for (const { source, headers } of rows) await simpleParser(source ?? headers ?? '')
  }
  const decode = () => decodeMessages(rows, 'INBOX', 1, ACCOUNT)
  await compare(
    `${what} decoded`,
    timeEach(rows, decode),
    'the plain parser',
    timeEach(rows, parsePlainly),
    3,
  )
}
