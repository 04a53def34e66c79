/*
 * Serves the mail templates that a user can list, add, change, mark as used and delete, keeping
 * them as records under their id in that user's store. The collection starts with the sample
 * templates, built by the same factory as new ones. Requests for one template look it up first,
 * and a missing one ends them with a thrown 404. Marking a use answers without the list, while the
 * other successful requests answer with the whole sorted list.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import {
  MAIL_TEMPLATE_BODY_MAX_BYTES,
  MAIL_TEMPLATE_DEFAULT_LIMIT,
  MAIL_TEMPLATE_NAME_MAX,
} from '#shared/mail/limits.ts'
import { ok, Refusal, refusal } from '../../answers.ts'
import { userRoute } from '../../router.ts'
import { SAMPLE_TEMPLATES } from '../../sample/saved-texts.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'

const TEMPLATES = '/api/vu-zodar/settings/mail-templates'

const Content = z.object({
  name: z.string().trim().min(1).max(MAIL_TEMPLATE_NAME_MAX),
  subject: z.string(),
  body_html: z.string().refine(html => Buffer.byteLength(html) <= MAIL_TEMPLATE_BODY_MAX_BYTES, 'Too large'),
})
type Content = z.infer<typeof Content>

type Template = Content &
  Readonly<{
    id: string
    use_count: number
    last_used_at: string | null
    created_at: string
    updated_at: string
  }>

const newTemplate = (content: Content): Template => {
  // One reading of the clock fills both times, so a fresh template has equal created_at and
  // updated_at.
  const now = new Date().toISOString()
  return { ...content, id: randomUUID(), use_count: 0, last_used_at: null, created_at: now, updated_at: now }
}

const templates = keptRecords<Template>('mail-template', () =>
  Object.fromEntries(SAMPLE_TEMPLATES.map(newTemplate).map(template => [template.id, template])),
)

const requireTemplate = (store: UserStore, id: string): Template => {
  const template = store.of(templates).get(id)
  if (!template) throw new Refusal(404, 'template_not_found', 'There is no such template')
  return template
}

/**
 * The arguments are swapped to sort downwards. ISO times in UTC sort correctly as text, so a use
 * at 10:00 comes before one at 09:00 of the same day.
 */
const lastUsedFirst = (one: Template, other: Template): number =>
  (other.last_used_at ?? '').localeCompare(one.last_used_at ?? '')

const listAnswer = (store: UserStore) =>
  ok({ templates: store.of(templates).all().sort(lastUsedFirst), limit: MAIL_TEMPLATE_DEFAULT_LIMIT })

export default [
  userRoute(`GET ${TEMPLATES}`, (_, store) => listAnswer(store)),

  userRoute(`POST ${TEMPLATES}`, (request, store) => {
    const template = newTemplate(request.readBody(Content))
    // The count is taken before storing, so at the limit the user gets a 409 and nothing is kept.
    if (store.of(templates).all().length >= MAIL_TEMPLATE_DEFAULT_LIMIT)
      return refusal(
        409,
        'template_limit_reached',
        `At most ${MAIL_TEMPLATE_DEFAULT_LIMIT} templates can be kept`,
      )
    store.of(templates).set(template.id, template)
    return listAnswer(store)
  }),

  userRoute(`PUT ${TEMPLATES}/{id}`, (request, store) => {
    const template = requireTemplate(store, request.parameters.id)
    const change = request.readBody(Content.partial())
    // Fields absent from the partial body keep their values. The id, the counter and created_at
    // are not part of Content, so a body cannot change them.
    store.of(templates).set(template.id, { ...template, ...change, updated_at: new Date().toISOString() })
    return listAnswer(store)
  }),

  userRoute(`POST ${TEMPLATES}/{id}/use`, (request, store) => {
    const template = requireTemplate(store, request.parameters.id)
    // A use leaves updated_at alone, because the content stays the same.
    const use = { use_count: template.use_count + 1, last_used_at: new Date().toISOString() }
    store.of(templates).set(template.id, { ...template, ...use })
    return ok()
  }),

  userRoute(`DELETE ${TEMPLATES}/{id}`, (request, store) => {
    store.of(templates).delete(requireTemplate(store, request.parameters.id).id)
    return listAnswer(store)
  }),
]
