/*
 * Takes a mail template through its whole life against the local backend, then checks the limit
 * and the reading of odd answers. State carries over within a test: the use is recorded before the
 * update, so the update's answer must already show it.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { MAIL_TEMPLATE_DEFAULT_LIMIT } from '#shared/mail/limits.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const TEMPLATES = '/api/vu-zodar/settings/mail-templates'

test('a template is created, partly changed, used and deleted', async () => {
  const { api } = await openMailApi()
  const made = (await api.createMailTemplate({ name: 'Thanks', bodyHtml: '<p>Thanks</p>' })).templates.at(-1)
  expect(made).toMatchObject({ subject: '', useCount: 0, lastUsedAt: null })
  const id = made?.id ?? ''
  await api.markMailTemplateUsed(id)
  // The changed template now comes first, although it was last when created.
  const [first] = (await api.updateMailTemplate(id, { subject: 'Hello' })).templates
  expect(first).toMatchObject({
    id,
    name: 'Thanks',
    subject: 'Hello',
    bodyHtml: '<p>Thanks</p>',
    useCount: 1,
  })
  // The three templates left are those of the sample data.
  expect((await api.deleteMailTemplate(id)).templates).toHaveLength(3)
  await expect(api.markMailTemplateUsed(id)).rejects.toMatchObject({ code: 'template_not_found' })
})

test('the limit applies, and an older server is recognised by its HTTP status', async () => {
  const { api, backend } = await openMailApi()
  const { templates, limit } = await api.listMailTemplates()
  // Fills the list exactly up to the limit the server reported, so the next creation is the first
  // one over it.
  for (let count = templates.length; count < limit; count++) await api.createMailTemplate({ name: 'More' })
  await expect(api.createMailTemplate({ name: 'More' })).rejects.toMatchObject({
    code: 'template_limit_reached',
  })

  // A template without an id is dropped, and a limit of -1 gives way to the default.
  backend.faults.plan(`GET ${TEMPLATES}`, { answer: ok({ templates: [{ name: 'No id' }], limit: -1 }) })
  expect(await api.listMailTemplates()).toEqual({ templates: [], limit: MAIL_TEMPLATE_DEFAULT_LIMIT })
  // An empty object with 404 carries no error code, so the code is made from the status.
  backend.faults.plan(`POST ${TEMPLATES}`, { answer: json({}, 404) })
  await expect(api.createMailTemplate({ name: 'New' })).rejects.toMatchObject({
    code: 'HTTP_404',
    status: 404,
  })
})
