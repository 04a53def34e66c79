/*
 * Drives the template store through a test mailbox and looks at the order of its list, at the
 * calls it makes and at what is left after a sign-out. Answers are held back and released in a
 * chosen order, so that each race happens the same way on every run.
 */
import { expect, test } from 'vitest'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useMailTemplates } from './mail-templates-store.ts'

const PATH = '/api/vu-zodar/settings/mail-templates'

const openTemplates = async () => {
  const world = await openQuietMailbox(0)
  const main = openStores(world)
  const store = useMailTemplates()
  const names = () => store.templates.map(({ name }) => name)
  return { ...world, main, store, names }
}
const content = (name: string) => ({ name, subject: '', bodyHtml: 'Thank you' })

test('changes show as the server has taken them, and a used template is first, also for the server', async () => {
  const { backend, main, store, names } = await openTemplates()
  await Promise.all([store.ensureLoaded(), store.refresh()])
  // A first load and a refresh that start together share one request.
  expect(main.callsOf('listMailTemplates')).toHaveLength(1)
  const [followUp, reminder, refusal] = store.templates
  if (!followUp || !reminder || !refusal) throw new Error('The sample user has three templates')

  await store.updateTemplate(reminder.id, content('Thanks'))
  // A 500 may hide a deletion that was done, so the list decides. It still has the template, and
  // the call rejects.
  backend.faults.plan(`DELETE ${PATH}/${followUp.id}`, { answer: { status: 500, headers: {}, body: 'down' } })
  await expect(store.deleteTemplate(followUp.id)).rejects.toThrow()
  store.markUsed('unknown')
  store.markUsed(refusal.id)
  // The unknown id changes nothing, the used template moves from third to first, and the renamed
  // one keeps its place behind the other.
  expect(names()).toEqual([refusal.name, followUp.name, 'Thanks'])
  expect(store.findByName('Thanks')?.id).toBe(reminder.id)
  // `markUsed` does not return its request, so the server has to be polled until it has counted
  // the use.
  await expect.poll(async () => (await useMail().listMailTemplates()).templates[0]?.useCount).toBe(1)
  await store.refresh()
  expect(names()).toEqual([refusal.name, followUp.name, 'Thanks'])
})

test('an older list never comes last', async () => {
  const { main, store, names } = await openTemplates()
  const list = main.holdNext('listMailTemplates')
  const loading = store.refresh()
  await list.answered
  const creation = main.holdNext('createMailTemplate')
  const changes = [store.createTemplate(content('First')), store.createTemplate(content('Second'))]
  await creation.answered
  creation.release()
  await Promise.all(changes)
  // This list was answered before either template was created. Released last, it must not replace
  // the newer one.
  list.release()
  await loading
  expect(names()).toEqual(expect.arrayContaining(['First', 'Second']))
})

test.for(['listMailTemplates', 'createMailTemplate'] as const)(
  'a sign-out during %s leaves no template, and nothing is saved for the next user',
  async operation => {
    const { main, store } = await openTemplates()
    const held = main.holdNext(operation)
    const work = operation === 'listMailTemplates' ? [store.refresh()] : []
    work.push(store.createTemplate(content('First')), store.createTemplate(content('Second')))
    await held.answered
    main.signOut()
    held.release()
    // Changes cut off by the sign-out resolve rather than reject; otherwise this line would throw.
    await Promise.all(work)
    expect(store).toMatchObject({ templates: [], loaded: false, loading: false })
    // The first creation had already been sent. The second was still waiting its turn and must
    // never go out under the next user.
    expect(main.callsOf('createMailTemplate')).toHaveLength(1)
  },
)
