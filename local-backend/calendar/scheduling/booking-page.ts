// The public web page of a booking link. It is not part of the application, and only offers what is needed to
// book a time.

import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { type Answer, Refusal } from '../../answers.ts'
import { htmlDocument, htmlPage, linkList } from '../../http/html-page.ts'
import type { Guest } from './bookings.ts'
import { handleOf } from './links.ts'
import type { Link } from './records.ts'
import type { Scheduling } from './scheduling.ts'
import { scheduleOf, slotsOn } from './slots.ts'

/**
 * A page ends after five days that have free times, or after 60 days searched, whichever comes
 * first. The second limit ends the search when a link has no free times at all.
 */
const DAYS_SHOWN = 5
const DAYS_SEARCHED = 60
/** A form field for the guest's time zone, which only the browser knows. */
const ZONE_FIELD = `<input type="hidden" name="timezone">
<script>document.currentScript.previousElementSibling.value = Intl.DateTimeFormat().resolvedOptions().timeZone</script>`

/**
 * Gives the address of the list of links, or with a link that of its own page, which has the slug
 * as one more part.
 */
const pathOf = ({ context }: Scheduling, link?: Link): string =>
  ['/scheduling', handleOf(context), ...(link ? [link.slug] : [])].join('/')

const timeText = (ms: number, timeZone: string, format: Intl.DateTimeFormatOptions): string =>
  new Date(ms).toLocaleString('en-GB', { timeZone, ...format })

/**
 * Secret links and those that are not active are left off the list.
 */
export const listPage = (scheduling: Scheduling): Answer => {
  const { context } = scheduling
  const listed = [...context.links.values()].filter(link => link.status === 'active' && !link.is_secret)
  return htmlPage(
    context.store.user.name,
    'What would you like to book?',
    listed.map(link => ({
      text: `${link.name}, ${link.duration_minutes} minutes`,
      address: pathOf(scheduling, link),
    })),
  )
}

/** Shows the next days with free times. */
export const slotPage = (scheduling: Scheduling, link: Link, from?: string): Answer => {
  // `from` is a date such as 2030-05-06, as the link "Later" writes it; Temporal throws on text
  // that is no date. Without it the search begins today in the time zone of the schedule, where
  // the server's date may differ.
  const { context } = scheduling
  const { timezone } = scheduleOf(context, link)
  const path = pathOf(scheduling, link)
  const first = from ? Temporal.PlainDate.from(from) : Temporal.Now.plainDateISO(timezone)
  const days: string[] = []
  let day = first
  for (let searched = 0; searched < DAYS_SEARCHED && days.length < DAYS_SHOWN; searched++) {
    const slots = slotsOn(context, link, day)
    // Moves on before the check for free times, so that `day` is the first day not yet searched
    // when the loop ends. If Monday to Friday are shown, "Later" therefore begins on Saturday and
    // repeats nothing.
    day = day.add({ days: 1 })
    const [slot] = slots
    if (!slot) continue
    const links = slots.map(({ startMs }) => ({
      text: timeText(startMs, timezone, { timeStyle: 'short' }),
      address: `${path}?start=${new Date(startMs).toISOString()}`,
    }))
    const title = timeText(slot.startMs, timezone, { weekday: 'long', day: 'numeric', month: 'long' })
    days.push(`<h2>${title}</h2><nav>${linkList(links)}</nav>`)
  }
  // With fewer than five days found, the whole 60 days have been searched, and no further page is
  // offered.
  const later =
    days.length === DAYS_SHOWN ? linkList([{ text: 'Later', address: `${path}?from=${day}` }]) : ''
  const about = `${link.duration_minutes} minutes with ${context.store.user.name}. ${link.description ?? ''}`
  const times = days.length > 0 ? `Times are those of ${timezone}.` : 'There is no free time at the moment.'
  return htmlDocument(link.name, about, `<p>${escapeHtml(times)}</p>${days.join('')}${later}`)
}

/**
 * Shows the form for one time. The chosen start travels in a hidden field as an instant, so it
 * does not depend on a time zone; the text above the form gives it in the zone of the schedule.
 */
export const formPage = ({ context }: Scheduling, link: Link, startMs: number): Answer => {
  const { timezone } = scheduleOf(context, link)
  const questions = link.custom_questions.map(({ id, label, type, required, options = [] }) => {
    // `bookFromForm` reads the answers back by this name, so the prefix must be the same in both
    // places.
    const attributes = `name="answer-${escapeHtml(id)}"${required ? ' required' : ''}`
    const choices = options.map(option => `<option>${escapeHtml(option)}</option>`).join('')
    // Builds all three kinds of field and picks one by the question's type. The empty first option
    // keeps a select unanswered until the guest chooses, without which `required` would have no
    // effect on it.
    const field = {
      text: `<input ${attributes}>`,
      textarea: `<textarea ${attributes}></textarea>`,
      select: `<select ${attributes}><option></option>${choices}</select>`,
    }[type]
    return `<label>${escapeHtml(label)}${field}</label>`
  })
  const time = timeText(startMs, timezone, { dateStyle: 'full', timeStyle: 'short' })
  return htmlDocument(
    link.name,
    `${time} (${timezone})`,
    `<form method="post"><input type="hidden" name="start" value="${new Date(startMs).toISOString()}">
${ZONE_FIELD}
<label>Your name<input name="name" required></label>
<label>Your address<input name="email" type="email" required></label>${questions.join('')}
<label>Anything else?<textarea name="notes"></textarea></label><button>Book</button></form>`,
  )
}

/** Books the time that the guest has chosen in the form. */
export const bookFromForm = (scheduling: Scheduling, link: Link, form: URLSearchParams): Answer => {
  const answers = link.custom_questions.map(({ id }) => [id, form.get(`answer-${id}`) ?? ''] as const)
  // The script in the form fills this in. A zone that is not valid is dropped instead of refused,
  // so the guest can still book.
  const timeZone = form.get('timezone') ?? ''
  const guest: Guest = {
    timeZone: isValidTimeZone(timeZone) ? timeZone : undefined,
    name: form.get('name')?.trim() ?? '',
    email: form.get('email')?.trim() ?? '',
    notes: form.get('notes')?.trim() ?? '',
    answers: Object.fromEntries(answers.filter(([, answer]) => answer)),
  }
  // A missing or unreadable start gives NaN, which the check below turns into the answer 400.
  const startMs = Date.parse(form.get('start') ?? '')
  // Checks the required questions again, because the attribute in the form acts only in the
  // browser. Empty answers have been removed above and count as missing.
  const isComplete = link.custom_questions.every(({ id, required }) => !required || guest.answers?.[id])
  // The pattern asks for text without spaces on both sides of a single @, and not for a dot:
  // "ada@quill" passes.
  if (!guest.name || !/^[^@\s]+@[^@\s]+$/.test(guest.email) || !isComplete || Number.isNaN(startMs))
    return { ...htmlPage('Something is missing', 'Go back and fill in the form.', []), status: 400 }
  try {
    scheduling.book(link.id, startMs, guest)
  } catch (error) {
    // A refusal, such as for a time that has been taken, becomes a page with its own message and
    // status and a way back to the other times. Other errors are passed on to the caller.
    if (!(error instanceof Refusal)) throw error
    const otherTimes = [{ text: 'Other times', address: pathOf(scheduling, link) }]
    return { ...htmlPage('Not booked', error.message, otherTimes), status: error.answer.status }
  }
  // The same form sent twice ends here both times, since `book` then returns the booking that
  // exists.
  return htmlPage('Booked', link.confirmation_message ?? 'The invitation is on its way to you.', [])
}
