import { htmlPage } from '../http/html-page.ts'
import { route } from '../router.ts'

/** Pages that the application opens in the browser. They only show a text. */
const PAGES = {
  'GET /account': ['Your account', 'Here you manage your sign-in and what your mailboxes allow.'],
  'GET /account/upgrade': ['Upgrade', 'Here you choose a plan.'],
  'GET /agents': ['Conversation', 'Here you go on with the agent, and see the files of a conversation.'],
  'GET /app/personal_tools': ['Your tools', 'Here you manage what your agent may use.'],
  'GET /transcription/{id}': ['Meeting notes', 'Here you read and share what was said in a meeting.'],
  'GET /terms': ['Terms of service', 'What you and we agree on.'],
  'GET /privacy': ['Privacy', 'What we know about you, and why.'],
} as const

export default Object.entries(PAGES).map(([endpoint, [title, text]]) =>
  route(endpoint as keyof typeof PAGES, () => htmlPage(title, text, [])),
)
