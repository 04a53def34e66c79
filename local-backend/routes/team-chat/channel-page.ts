// The web page of a team chat channel. It only lists the posts.

import { z } from 'zod'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { type Answer, Refusal } from '../../answers.ts'
import { htmlDocument, htmlPage } from '../../http/html-page.ts'
import { route } from '../../router.ts'
import { type Channel, type Post, readableText, type TeamChat, teamChat } from '../../team-chat/team-chat.ts'

const STYLE = `<style>
  ol { display: grid; gap: 20px; max-width: 44em; padding: 0; list-style: none }
  li p { margin: 4px 0; white-space: pre-wrap; overflow-wrap: anywhere } time, footer { opacity: .7 }
</style>`

/**
 * Names no time zone, so times appear in the zone of the computer that runs the backend.
 */
const TIME = new Intl.DateTimeFormat('en', { dateStyle: 'medium', timeStyle: 'short' })

/**
 * Names, texts and file names are escaped because the result is put together as HTML.
 * `readableText` has to run before `escapeHtml`, so that whatever it inserts is escaped too.
 */
const postItem = (channel: Channel, { sender, sentAt, text, attachments = [] }: Post): string => {
  const files = attachments.length > 0 ? `<footer>${escapeHtml(attachments.join(', '))}</footer>` : ''
  return `<li><strong>${escapeHtml(sender.name)}</strong> <time>${TIME.format(sentAt)}</time><p>${escapeHtml(readableText(channel, text))}</p>${files}</li>`
}

const channelPage = (channel: Channel): Answer => {
  const { type, name, workspace, posts } = channel
  const title = type === 'group' ? `# ${name}` : name
  const list =
    posts.length > 0
      ? `<ol>${posts.map(post => postItem(channel, post)).join('')}</ol>`
      : '<p>Nobody has written yet.</p>'
  return htmlDocument(title, workspace.name, STYLE + list)
}

/**
 * A thread is a channel too, with the id of its channel in `parentId`. Without `threadId` the
 * channel itself is the result; a thread of another channel, or a wrong slug, gives undefined.
 */
const findChannel = (chat: TeamChat, slug: string, id: string, threadId: string | undefined) => {
  try {
    const channel = chat.channel(id)
    const thread = threadId === undefined ? channel : chat.channel(threadId)
    const isHere = channel.workspace.slug === slug && (thread === channel || thread.parentId === id)
    return isHere ? thread : undefined
  } catch (error) {
    // Only a refusal means "not found", which lets the caller go on to the next user. Other errors
    // are passed on.
    if (error instanceof Refusal) return undefined
    throw error
  }
}

export default [
  route('GET /dezarud', () =>
    htmlPage('Dezarud', 'Here you talk with your team, and set up agents of your own.', []),
  ),

  /**
   * Needs no session, because the browser does not have the application's. Channels only contain sample data.
   */
  route('GET /dezarud/{slug}/channel/{id}', (request, { reachableUsers }) => {
    const { slug, id } = request.parameters
    const { thread } = request.readQuery(z.object({ thread: z.string().optional() }))
    for (const store of reachableUsers()) {
      // A user without sample data is skipped before the team chat is touched.
      const channel = store.sample && findChannel(store.of(teamChat), slug, id, thread)
      if (channel) return channelPage(channel)
    }
    // The status is set after the spread, so it replaces the one from `htmlPage`.
    return { ...htmlPage('No such channel', 'It was deleted, or you are not in it.', []), status: 404 }
  }),
]
