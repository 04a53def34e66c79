/*
 * Confirms a proposal in an open card after its stored file was marked as confirmed, and checks
 * that the card takes over the stored result instead of sending another request.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openCard } from '#tests/support/page/calendar-card.ts'

const fileOf = (values: Readonly<Record<string, string>>): string =>
  Object.entries({ action: 'create', ...values })
    .map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
    .join('\n')

test('a proposal that was confirmed on another device is not created a second time', async () => {
  const path = 'both.qorcal'
  const { server } = await openCard({ content: fileOf({ summary: 'Lunch' }), projectId: 'project', path })
  const confirmed = { 'event-id': 'there', 'confirmed-at': '2024-05-05T10:00:00Z' }
  // The file changes only after the card has opened, so the card still offers its button and can
  // learn of the confirmation no earlier than the click.
  server.files.set(path, fileOf({ summary: 'Long lunch', ...confirmed }))
  await page.getByRole('button', { name: 'Create event' }).click()
  await expect.element(page.getByRole('button', { name: 'Open in the calendar' })).toBeVisible()
  await expect.element(page.getByRole('textbox', { name: 'Title' })).toHaveValue('Long lunch')
  expect(server.confirmed).toEqual([])
})
