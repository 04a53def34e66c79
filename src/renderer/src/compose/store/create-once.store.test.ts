/*
 * Runs the signature and template stores against a test backend that loses or refuses chosen
 * requests. What counts is whether the store's promise rejects and which entries it then lists,
 * because a lost answer alone does not tell whether the server has acted.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useMailTemplates } from './mail-templates-store.ts'
import { useSignatures } from './signature-store.ts'

test('an entry whose answer was lost is not created twice, and one that was not created counts as failed', async () => {
  const world = await openQuietMailbox(0)
  const { faults } = world.backend
  openStores(world)
  const [signatures, templates] = [useSignatures(), useMailTemplates()]
  await Promise.all([signatures.ensureLoaded(), templates.ensureLoaded()])
  const kinds = [
    {
      route: 'POST /api/vu-zodar/settings/signatures',
      create: () => signatures.createSignature({ name: 'New', content: '<p>Mara</p>' }),
      names: () => signatures.signatures.map(({ name }) => name),
    },
    {
      route: 'POST /api/vu-zodar/settings/mail-templates',
      create: () => templates.createTemplate({ name: 'New', subject: '', bodyHtml: '<p>Thanks</p>' }),
      names: () => templates.templates.map(({ name }) => name),
    },
  ] as const
  for (const { route, create, names } of kinds) {
    // The request is lost before the server acts. The list read afterwards lacks the entry, so the
    // failure stands.
    faults.plan(route, { drop: 'before-effect' })
    await expect(create()).rejects.toThrow()
    expect(names()).not.toContain('New')
    // Now the server has saved the entry and only its answer is lost. The list shows an unknown id
    // with this content, so the call succeeds without a second request to create.
    faults.plan(route, { drop: 'after-effect' })
    await create()
    expect(names().filter(name => name === 'New')).toHaveLength(1)
    // The user creates the same entry once more on purpose.
    faults.plan(route, { drop: 'before-effect' })
    // An entry with the same content is listed, but its id was known before the request, so it
    // does not pass for the new one.
    await expect(create()).rejects.toThrow()
  }
})

test('deleting an entry that another device has deleted succeeds, and one that the server keeps counts as failed', async () => {
  const world = await openQuietMailbox(0)
  openStores(world)
  const templates = useMailTemplates()
  await templates.ensureLoaded()
  const [gone, kept] = templates.templates.map(({ id }) => id) as [string, string]
  // Goes past the store, which therefore still lists the template when it is asked to delete it.
  await callMain(main => main.mail?.deleteMailTemplate(gone))
  await templates.deleteTemplate(gone)
  expect(templates.templates.map(({ id }) => id)).not.toContain(gone)
  // The list that is read after the 503 still contains the template, so the deletion is reported
  // as failed.
  world.backend.faults.plan('DELETE /api/vu-zodar/settings/mail-templates/{id}', { answer: json({}, 503) })
  await expect(templates.deleteTemplate(kept)).rejects.toThrow()
  expect(templates.templates.map(({ id }) => id)).toContain(kept)
})
