// A newsletter with embedded pictures, which are shown without a network.

import { embeddedPicture } from '../picture-files.ts'
import type { Script } from './script.ts'

/**
 * The `.example` ending is reserved, so the links in the letter can't lead to a real site.
 */
const SITE = 'https://www.saltworks.example'
const SUBJECT = 'Seven small bridges worth a detour'
const OPENING =
  'None is longer than a tennis court, and each has changed the way a village walks to work. We went to see them at the hour their builders like best.'

/**
 * `picture` names a file in `pictures/`. Titles and texts go into the HTML unescaped, and a title
 * also into an `alt` attribute, so a double quote in it would end the attribute early.
 */
const STORIES = [
  {
    picture: 'lighthouse.jpg',
    title: 'The last keeper of Skarra Point',
    text: 'Forty years, 212 steps, and a logbook that is mostly about birds.',
  },
  {
    picture: 'harbour-houses.jpg',
    title: 'Why harbour houses wear colour',
    text: 'It began with the paint that was left over from the boats.',
  },
] as const

/**
 * Reads three pictures from disk on each call, to fill in their sizes, and throws if one of them
 * is missing.
 */
export const createNewsletter = (hoursAgo: number): Script => {
  const cover = embeddedPicture('footbridge.jpg')
  // Each story keeps its attachment object, so the `cid:` link in the HTML and the attached file
  // share one `contentId`. For `harbour-houses.jpg` both are that file name followed by the same
  // suffix. If they differed, the picture would not appear in the letter.
  const stories = STORIES.map(story => ({ ...story, file: embeddedPicture(story.picture) }))
  // The cells share one table row at 50% each, which fits exactly two stories. A third would need
  // another width.
  const columns = stories.map(
    ({ file, title, text }) => `<td width="50%" valign="top" style="padding:0 10px">
<img src="cid:${file.contentId}" width="252" alt="${title}" style="display:block;width:100%;border-radius:6px">
<h2 style="margin:12px 0 4px;font-size:17px;color:#1f3347">${title}</h2>
<p style="margin:0;font-size:14px;line-height:1.5">${text}</p></td>`,
  )
  // Laid out with tables and inline styles, because many mail programs support little else. The
  // pictures have a `width` attribute for programs that ignore CSS, and `width:100%` to shrink on
  // narrow screens.
  const html = `<html><body style="margin:0;font-family:Georgia,serif;color:#3d4852">
<table align="center" width="100%" cellpadding="0" cellspacing="0" bgcolor="#fbf8f2" style="max-width:600px">
<tr><td align="center" style="padding:18px;font:600 12px sans-serif;letter-spacing:3px;color:#a8502f">SALTWORKS WEEKLY</td></tr>
<tr><td><img src="cid:${cover.contentId}" width="600" alt="A footbridge at sunset" style="display:block;width:100%"></td></tr>
<tr><td style="padding:22px 28px"><h1 style="margin:0 0 8px;font-size:26px;color:#1f3347">${SUBJECT}</h1>
<p style="margin:0 0 12px;font-size:16px;line-height:1.55">${OPENING}</p>
<a href="${SITE}/bridges" style="color:#a8502f">Read the story</a></td></tr>
<tr><td style="padding:0 18px"><table width="100%" cellpadding="0" cellspacing="0"><tr>${columns.join('')}</tr></table></td></tr>
<tr><td align="center" style="padding:28px;font:12px sans-serif">You get this letter once a week.
<a href="${SITE}/unsubscribe" style="color:#3d4852">Unsubscribe</a></td></tr>
</table></body></html>`
  // The plain version has three paragraphs: the opening and one line for each story. The inner
  // `text` is the story's and hides the outer constant while the list is built.
  const text = [OPENING, ...STORIES.map(({ title, text }) => `${title}: ${text}`)]
  // `files` has to hold every picture that the HTML links to: the cover and those of the stories.
  // Answers go to the editors, as `replyTo` differs from the sender.
  const letter = {
    from: { name: 'Saltworks Weekly', address: 'letter@saltworks.example' },
    replyTo: { name: 'Saltworks editors', address: 'editors@saltworks.example' },
    hoursAgo,
    text,
    written: { html, text: text.join('\n\n') },
    files: [cover, ...stories.map(({ file }) => file)],
    isUnread: true,
  }
  return { subject: SUBJECT, kind: 'newsletter', letters: [letter] }
}
