// Creates the last weeks of a lifelike mailbox: some days of hand-written mail, and below them generated
// everyday mail in which no subject is repeated.

import { STUDIO_EVENTS } from '../calendars/studio-calendar.ts'
import type { OwnFolders } from '../folders.ts'
import { english } from '../languages/english.ts'
import type { Language } from '../languages/language.ts'
import type { SampleMailbox } from '../records.ts'
import { bulk, conversation, type Scene, type Thread } from '../threads.ts'
import { ENQUIRIES } from './enquiries.ts'
import { createHomeMail } from './home-mail.ts'
import { MEETING_MAIL } from './meeting-mail.ts'
import { OFFICE_MAIL } from './office-mail.ts'
import { recapMailOf } from './recap-mail.ts'
import { type Script, threadOf } from './script.ts'
import { createStudioMail } from './studio-mail.ts'

/**
 * The shared mailbox has its own mail and folders, although it is no provider.
 */
type Mailbox = SampleMailbox['provider'] | 'shared'

const DAY_MS = 86_400_000
/**
 * The newest four days belong to hand-written mail. A script with a letter older than 96 hours
 * would reach into the generated part.
 */
const SCRIPTED_MS = 4 * DAY_MS
const EVERYDAY_MS = 24 * DAY_MS

/**
 * Functions, so that a mailbox reads its pictures and works out the age of its recaps only when it
 * is created.
 */
const SCRIPTS: Readonly<Record<Mailbox, () => readonly Script[]>> = {
  gmail: () => [...createStudioMail(), ...MEETING_MAIL, ...STUDIO_EVENTS.flatMap(recapMailOf)],
  outlook: () => OFFICE_MAIL,
  imap: createHomeMail,
  shared: () => ENQUIRIES,
}

/**
 * Pairs of a folder and its parent, where null means the top level. Here a parent stands before
 * its children.
 */
const OWN_FOLDERS: Readonly<Record<Mailbox, OwnFolders>> = {
  gmail: [
    ['Projects', null],
    ['Harbour footbridge', 'Projects'],
    ['Library extension', 'Projects'],
    ['Invoices', null],
    ['Travel', null],
  ],
  outlook: [
    ['Clients', null],
    ['Nordkai', 'Clients'],
    ['Lumen & Sons', 'Clients'],
    ['Tenders', null],
  ],
  imap: [
    ['Family', null],
    ['House', null],
  ],
  shared: [
    ['Press', null],
    ['Suppliers', null],
  ],
}

/**
 * `sinceMs` lies 28 days before now: four days of scripts and 24 of everyday mail. It has to cover
 * both, so it uses the same two constants as the threads.
 */
export const createRecentMail = (mailbox: Mailbox, scene: Scene) => ({
  threads: [...SCRIPTS[mailbox]().map(script => threadOf(script, scene)), ...createEverydayMail(scene)],
  sinceMs: scene.now - SCRIPTED_MS - EVERYDAY_MS,
  ownFolders: OWN_FOLDERS[mailbox],
})

/**
 * Goes through the topics one by one instead of drawing them at random, so each is used once and
 * none comes twice.
 */
const createEverydayMail = (scene: Scene): Thread[] => {
  // Leaves a single text in the list of one kind, so the generator has no other choice, while the
  // remaining texts stay English. `now` moves back by four days to start below the scripts. The
  // copy still shares `scene.random`, so every thread continues the same sequence of numbers.
  const narrowTo = (texts: Partial<Language>): Scene => ({
    ...scene,
    now: scene.now - SCRIPTED_MS,
    oldestMs: EVERYDAY_MS,
    languages: [{ ...english, ...texts }],
  })
  // `1 + below(3)` gives 1, 2 or 3. The order of these groups is also the order of the random
  // draws, so swapping them changes the generated mail.
  return [
    ...english.conversations.map(topic =>
      conversation(narrowTo({ conversations: [topic] }), 1 + scene.random.below(3)),
    ),
    ...english.newsletters.map(mail => bulk(narrowTo({ newsletters: [mail] }), 'newsletter')),
    ...english.receipts.map(mail => bulk(narrowTo({ receipts: [mail] }), 'receipt')),
  ]
}
