/*
 * Checks the generated sample mail through `createSampleData`, and the wording of subjects on its
 * own. Every test creates its own data, so the tests share no mailboxes and can run in any order.
 * Most pass the fixed `now` and leave the seed at its default, which makes a failure repeatable.
 * The last one uses the real clock, because it looks only at names in calendar files. Many checks
 * collect the offending values and expect an empty list, so that a failure shows them.
 */
import { expect, test } from 'vitest'
import { isCalendarFile, readInvitationFile } from '../mail/invitation-file.ts'
import { english } from './languages/english.ts'
import { french } from './languages/french.ts'
import type { Language } from './languages/language.ts'
import { bodyOf } from './message-body.ts'
import { ODD_SUBJECTS } from './odd-subjects.ts'
import { Random } from './random.ts'
import { createSampleData } from './sample-data.ts'
import { wording } from './wording.ts'

const DAY_MS = 86_400_000
/**
 * Months count from zero here, so this is 20 May 2026, at midnight UTC.
 */
const now = Date.UTC(2026, 4, 20)

test('the same seed gives the same mail at any time, and another seed gives other mail', () => {
  // Describes each message by its id and its age, not its date, because dates move with `now`. If
  // the calendar decided how many random numbers are drawn, the ids after that point would differ
  // and the comparison would fail.
  const mailOf = (seed: number, at: number) => {
    const mailboxes = createSampleData({ seed, now: at, messagesPerMailbox: 300 }).mailboxes()
    return mailboxes.flatMap(({ messages }) => messages.map(({ id, date }) => `${id} ${at - date}`))
  }
  expect(mailOf(7, now)).toEqual(mailOf(7, now + 400 * DAY_MS))
  expect(mailOf(7, now)).not.toEqual(mailOf(8, now))
})

test('the folders, conversations and ids of every mailbox are consistent', () => {
  // With the default options there is no shared mailbox, which would appear as a second "outlook"
  // at the end of this list.
  const mailboxes = createSampleData({ now }).mailboxes()
  expect(mailboxes.map(({ provider }) => provider)).toEqual(['gmail', 'outlook', 'imap'])
  // The form of an id by provider: 16 hexadecimal digits, at least 60 characters of any kind, or a
  // prefix with a name and two numbers.
  const idForms = { gmail: /^[0-9a-f]{16}$/, outlook: /^.{60,}$/, imap: /^imap:v2:[\w-]+:\d+:\d+$/ }
  for (const { provider, folders, messages } of mailboxes) {
    expect(messages.length).toBeGreaterThanOrEqual(2_500)
    expect(new Set(messages.map(message => message.id)).size).toBe(messages.length)
    expect(new Set(messages.map(message => message.language.locale)).size).toBeGreaterThan(12)
    const subjects = new Set(messages.map(message => message.subject))
    // The odd subjects have to be in each mailbox, not just somewhere in the data.
    expect(ODD_SUBJECTS.filter(subject => !subjects.has(subject))).toEqual([])

    const folderIds = new Set(folders.map(folder => folder.id))
    // `map` makes a new array, so sorting leaves the messages as they are. Messages with equal
    // dates pass in either order, because only the dates are compared.
    const newestFirst = messages.map(message => message.date).sort((one, other) => other - one)
    expect(messages.map(message => message.date)).toEqual(newestFirst)
    for (const { id, threadId, date, previous, folderIds: own, from, to, cc } of messages) {
      expect(id).toMatch(idForms[provider])
      expect(own.filter(folder => !folderIds.has(folder))).toEqual([])
      // An answer stays in the conversation of the message before it and is strictly later.
      // Comparing both as a pair shows which half has failed.
      if (previous) expect([previous.threadId, previous.date < date]).toEqual([threadId, true])
      expect(date).toBeLessThan(now)
      // The ending ".example" is reserved and belongs to nobody, so sample mail cannot name a real
      // mailbox.
      for (const { address } of [from, ...to, ...cc]) expect(address).toMatch(/^[\w.-]+@[\w.-]+\.example$/)
    }
  }
})

test('a reply quotes the answered message, and subjects are escaped', () => {
  const messages = createSampleData({ now })
    .mailboxes()
    .flatMap(mailbox => mailbox.messages)
  // Bulk mail is left out, because the test is about answers between people.
  const reply = messages.find(message => message.previous && !message.isBulk)
  const answered = reply?.previous?.paragraphs[1] ?? ''
  // If no reply is found, the value is undefined and the check fails, so the test cannot pass
  // without having looked at one.
  expect(reply && bodyOf(reply).text).toContain(`> ${answered}`)
  const letter = messages.find(message => message.isBulk)
  expect(letter && bodyOf({ ...letter, subject: '<script>' }).html).not.toContain('<script>')
})

test('a lifelike inbox begins with ordinary mail of every kind, also when it is large', () => {
  // Lifelike data includes the shared mailbox by default, so four inboxes are checked. The inbox
  // size applies to Gmail alone.
  const mailboxes = createSampleData({ now, isLifelike: true, gmailInboxSize: 5_000 }).mailboxes()
  const inboxes = mailboxes.map(({ folders, messages }) => {
    // Folder ids differ between providers, so the inbox is found by its common name.
    const inbox = folders.find(folder => folder.wellKnownName === 'inbox')
    return messages.filter(message => message.folderIds.includes(inbox?.id ?? ''))
  })
  for (const inbox of inboxes) {
    // Messages come with the newest first and `filter` keeps that order, so these are the 20
    // newest of the inbox.
    const top = inbox.slice(0, 20)
    expect(
      top.filter(
        ({ language, subject }) => language.locale !== english.locale || ODD_SUBJECTS.includes(subject),
      ),
    ).toEqual([])
    expect(top.filter(({ date }) => date > now)).toEqual([])
    // This also requires an invitation among the 20: without one the value is undefined, and the
    // comparison fails.
    expect(top.find(message => message.invitation)?.invitation?.startsAt).toBeGreaterThan(now)
  }

  // Gmail is the first mailbox that `createSampleData` returns.
  const [gmail = []] = inboxes
  expect(gmail.length).toBeGreaterThanOrEqual(5_000)
  const unread = gmail.slice(0, 6).filter(message => message.unread)
  expect(unread.some(({ previous, attachments }) => previous && attachments.length > 0)).toBe(true)
  const newsletter = unread.find(message => message.isBulk)
  // The lookbehind keeps `src="cid:` out of the match, so each result is a bare content id that
  // can be compared with the attachments. Their order has to agree too.
  const shownIds = newsletter && bodyOf(newsletter).html?.match(/(?<=src="cid:)[^"]+/g)
  expect(shownIds).toHaveLength(3)
  expect(newsletter?.attachments.map(file => file.contentId)).toEqual(shownIds)
})

test('texts fit the day on which they are sent', () => {
  // The 28th exists in every month, so each of the twelve month names gets its turn.
  const days = Array.from({ length: 12 }, (_, month) => Date.UTC(2026, month, 28))
  const subjectsIn = (language: Language, date: number): string => {
    // The seed is the same for each call, so that only the language and the date change the
    // result. One subject per line lets `^` and `$` with the flag `m` match a whole subject.
    const fill = wording(new Random(1), language, date)
    return [...language.conversations, ...language.newsletters].map(({ subject }) => fill(subject)).join('\n')
  }
  // French shortens "de" before a vowel: "d'avril", not "de avril".
  for (const day of days) expect(subjectsIn(french, day)).not.toMatch(/\bde (?:avril|août|octobre)/)
  expect(subjectsIn(english, Date.UTC(2026, 11, 30))).toMatch(/^Your talk in January$/m)
  // The last day of January is the hard case: the same day a month later would be 31 February,
  // which a `Date` turns into early March.
  expect(subjectsIn(english, Date.UTC(2026, 0, 31))).toMatch(/^Your talk in February$/m)
})

test('the file of a proposed time names the owner as the organizer', () => {
  const counters = createSampleData({ messagesPerMailbox: 1, isLifelike: true })
    .mailboxes()
    .flatMap(({ owner, messages }) =>
      messages
        .filter(({ invitation }) => invitation?.method === 'COUNTER')
        .map(({ from, attachments }) => ({
          owner,
          from,
          text: attachments.find(isCalendarFile)?.text ?? '',
        })),
    )
  expect(counters).toHaveLength(2)
  // The message comes from a guest, but the meeting still belongs to the mailbox owner. The sender
  // therefore has to appear as the responder, not as the organizer.
  for (const { owner, from, text } of counters)
    expect(readInvitationFile(text)?.record).toMatchObject({
      organizer: { email: owner.address },
      responder: { email: from.address },
    })
})
