import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openCard, ZONE } from '#tests/support/page/calendar-card.ts'

const save = page.getByRole('button', { name: 'Save', exact: true })
const description = page.getByRole('textbox', { name: 'Add a description' })

const fileOf = (values: Readonly<Record<string, string>>): string =>
  Object.entries({
    action: 'modify',
    provider: 'google',
    'event-id': 'event',
    etag: '"1"',
    'start-time': '2024-05-06T15:00',
    'time-zone-name': ZONE,
    ...values,
  })
    .map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
    .join('\n')

const GUESTS = ['ann@example.com', 'ben@example.com'].map(email => ({ email, optional: false }))

test.each([
  ['guests have answered since', {}, '"7"'],
  ['its guests are still the same', { attendees: 'Ann@example.com, ben@example.com' }, '"7"'],
  ['somebody else has invited another guest', { attendees: 'ann@example.com' }, '"7"'],
])('a proposal is saved for the version of the event that the card shows (%s)', async (_, values, etag) => {
  const { server } = await openCard(
    { content: fileOf(values) },
    {
      etag: '"7"',
      attendees: [...GUESTS, { email: 'ada@example.com', optional: false }],
      organizerEmail: 'ada@example.com',
    },
  )
  await save.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ etag }])
})

test.each([
  ['was invited since the proposal was made stays invited', '"7"', ['ann@example.com', 'ben@example.com']],
  ['the proposal takes out is no longer invited', '"1"', ['ann@example.com']],
])('a guest who %s', async (_, etag, attendees) => {
  const { server } = await openCard(
    { content: fileOf({ attendees: 'ann@example.com' }) },
    { etag, attendees: GUESTS },
  )
  await expect.element(save).toBeEnabled()
  const notice = page.getByText('This event has changed in the meantime.')
  expect(notice.elements()).toHaveLength(attendees.length - 1)
  await save.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ etag, attendees }])
})

test('fields that a proposal omits are shown as in the event, so that a note is added to the text', async () => {
  const event = { location: 'Boat house', description: 'Bring the drawings' }
  const untouched = await openCard({ content: fileOf({}) }, event)
  await expect.element(description).toHaveTextContent('Bring the drawings')
  await save.click()
  await expect.poll(() => untouched.server.confirmed).toMatchObject([{ location: null, description: null }])

  const { server } = await openCard({ content: fileOf({ summary: 'Lunch' }) }, event)
  await expect.element(description.last()).toHaveTextContent('Bring the drawings')
  await page.getByRole('textbox', { name: 'Meeting link' }).last().fill('https://meet.example/1')
  await description.last().click()
  await userEvent.keyboard('{Control>}{End}{/Control} and boots')
  await save.last().click()
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([
      {
        location: 'Boat house, https://meet.example/1',
        description: expect.stringContaining('Bring the drawings and boots'),
      },
    ])
})

test('a plain text that a proposal omits is shown without HTML entities', async () => {
  await openCard(
    { content: fileOf({ 'description-format': 'text' }) },
    { description: 'Tea & cake\nBring <3 cups' },
  )
  const text = page.getByRole('textbox', { name: 'Description' })
  await expect.element(text).toHaveValue('Tea & cake\nBring <3 cups')
})

test('the description that a proposal would replace is shown above it', async () => {
  await openCard({ content: fileOf({ description: 'New plan' }) }, { description: 'Bring the drawings' })
  await expect.element(page.getByText('Bring the drawings')).toBeVisible()
  await expect.element(description).toHaveTextContent('New plan')
})

test("the event's current location is shown above the proposed one", async () => {
  await openCard({ content: fileOf({ location: 'Studio' }) }, { location: 'Boat house' })
  await expect.element(page.getByText('Boat house')).toBeVisible()
  await expect.element(page.getByRole('combobox', { name: 'Location' })).toHaveValue('Studio')
})

test.each([true, false])('only the event of a series asks for the scope (%s)', async recurring => {
  const { server } = await openCard({ content: fileOf({}) }, { title: 'Review', recurring })
  await expect.element(page.getByText('Review')).toBeVisible()
  const series = page.getByRole('radio', { name: 'The whole series' })
  expect(series.elements()).toHaveLength(recurring ? 1 : 0)
  await save.click()
  await expect
    .poll(() => server.confirmed.map(({ scope }) => scope))
    .toEqual([recurring ? 'single' : undefined])
})

test.each([
  ['modify', 'single', save],
  ['modify', 'none', save],
  ['delete', 'single', page.getByRole('button', { name: 'Delete event' })],
] as const)(
  'a file can %s a single event whatever it says of a series (%s)',
  async (action, scope, confirm) => {
    const { server } = await openCard(
      { content: fileOf({ action, provider: 'caldav', scope }) },
      { source: 'caldav', calendarId: 'team', capabilities: { canEdit: true } },
    )
    await confirm.click()
    await expect.poll(() => server.confirmed).toMatchObject([{ action, platform: 'caldav' }])
    expect(server.confirmed[0]).not.toHaveProperty('scope')
  },
)
