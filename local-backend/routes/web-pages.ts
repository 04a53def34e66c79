/*
 * Turns a table of fixed titles and texts into routes that answer with an HTML page. Each key is
 * both the method and the path, so a new entry in the table is enough to add a page. The handlers
 * ignore the request, which is why every id under /transcription gets the same page.
 */
import { htmlPage } from '../http/html-page.ts'
import { route } from '../router.ts'

/**
 * Shared by the pages that exist only so that their links lead somewhere.
 */
const NOTHING_HERE = 'The local server has nothing to show here.'

/** Pages that the application opens in the browser. They only show a text. */
const PAGES = {
  'GET /': [
    'Vedovud',
    'A desktop mail client with a calendar and an assistant, for people who live in their inbox.',
  ],
  'GET /account': [
    'Your account',
    'This is the local server on your own computer. It has no account to manage. You find your mailboxes in the settings of Vedovud.',
  ],
  'GET /account/upgrade': ['Upgrade', NOTHING_HERE],
  'GET /agents': ['Conversation', NOTHING_HERE],
  'GET /app/personal_tools': ['Your tools', NOTHING_HERE],
  'GET /transcription/{id}': ['Meeting notes', NOTHING_HERE],
  'GET /terms': ['Terms of service', 'This is the local server on your own computer. It has no terms.'],
  'GET /privacy': [
    'Privacy',
    'This is the local server on your own computer. For “Your own mail” it keeps logins, settings, files of drafts, signatures, templates, prompts, snoozes, scheduled mail, answers to invitations and feedback, usually in ~/.local/share/vedovud-backend. Only the passwords there are encrypted, with a key from your keychain. Of the sample it keeps nothing.',
  ],
} as const

/**
 * Object.entries widens the keys to string. The cast gives them back their literal types, which
 * `as const` has kept in the table.
 */
export default Object.entries(PAGES).map(([endpoint, [title, text]]) =>
  route(endpoint as keyof typeof PAGES, () => htmlPage(title, text, [])),
)
