/*
 * Shows the list of waiting messages with one message in each state, then edits and removes them
 * by keyboard and mouse. The test plays the parent: it holds the array and removes a message when
 * the list asks for it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { InjectPill } from '../../session/types.ts'
import InjectQueueList from './inject-queue-list.vue'

/**
 * The prompt doubles as the key, so each message of a test needs a different text.
 */
const pill = (prompt: string, given: Partial<InjectPill> = {}): InjectPill => ({
  key: prompt,
  prompt,
  images: [],
  files: [],
  phase: 'unsent',
  injectId: null,
  mintedId: null,
  parked: false,
  retries: 0,
  sentAt: 0,
  ...given,
})
const file = { privateStorageUrl: 'https://files.example/a', name: 'a', ext: '', size: 1 }

test('waiting messages keep their order and can be removed, and those that are unsent and without attachments can be edited', async () => {
  const pills = shallowRef([
    pill('First', { phase: 'delivered' }),
    pill('Second', { phase: 'sending', images: ['https://files.example/b'], files: [file] }),
    pill('Third'),
    pill('Fourth', { files: [file] }),
  ])
  const edited: string[] = []
  showComponent(() =>
    h(InjectQueueList, {
      pills: pills.value,
      onEdit: (key: string) => void edited.push(key),
      onDismiss: (key: string) => {
        pills.value = pills.value.filter(other => other.key !== key)
      },
    }),
  )
  // Describes each row by its text and its number of buttons. Two buttons mean that it can be
  // edited and removed, one that it can only be removed.
  const rows = () =>
    [...document.querySelectorAll('li')].map(
      ({ textContent, children }) =>
        `${textContent.replace(/\s+/g, ' ').trim()} (${[...children].filter(({ tagName }) => tagName === 'BUTTON').length})`,
    )
  expect(rows()).toEqual([
    '1FirstDelivered (1)',
    '2SecondSending… · 2 attachments (1)',
    '3ThirdWaiting (2)',
    '4FourthWaiting · 1 attachment (1)',
  ])

  page.getByRole('button', { name: 'Edit' }).element().focus()
  // Enter edits "Third", Tab moves on to its "Remove" button, and the second Enter removes it.
  await userEvent.keyboard('{Enter}{Tab}{Enter}')
  expect(edited).toEqual(['Third'])
  await expect.element(page.getByText('3 messages are waiting')).toBeVisible()
  // The focused button vanished with its row, so the focus must move to the list.
  await expect.element(page.getByRole('region', { name: '3 messages are waiting' })).toHaveFocus()
  while (pills.value.length > 0) await page.getByRole('button', { name: 'Remove' }).first().click()
  await expect.element(page.getByRole('region')).not.toBeInTheDocument()
})
