/*
 * Mounts the folder picker in a browser page and drives it with keys and clicks, as a user would.
 * What it emits is collected in one array, so a test checks the order of events and also that
 * nothing else was emitted.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MoveFolderPicker from './move-folder-picker.vue'

/**
 * The inbox has a name that differs from its label: the row reads "Inbox", while a search for
 * "postein" still finds it.
 */
const FOLDERS = [
  exampleFolder('INBOX', { name: 'Posteingang', wellKnownName: 'inbox' }),
  exampleFolder('Projects', { children: [exampleFolder('Alpha'), exampleFolder('Beta')] }),
]

const showPicker = (folders = FOLDERS) => {
  const events: string[] = []
  // The test plays the parent here. The render function spreads this object, so setting a field
  // passes new props to the mounted picker.
  const host = shallowReactive({ createPending: false, createError: null as string | null })
  showComponent({
    setup: () => () =>
      h(MoveFolderPicker, {
        ...host,
        folders,
        currentFolderId: 'INBOX',
        allowCreate: true,
        onSelect: id => events.push(`select ${id}`),
        onCreate: name => events.push(`create ${name}`),
        onClose: () => events.push('close'),
      }),
  })
  return { events, host, search: page.getByRole('combobox') }
}

test('a search finds folders by name, label and path, and the keys choose among them', async () => {
  const { events, search } = showPicker()
  // Without a search the rows show bare names, with one they show paths. Case and outer spaces do
  // not matter. The last search leaves only the inbox, which the steps after the loop need.
  for (const [text, rows] of [
    ['', ['Inbox', 'Projects', 'Alpha', 'Beta']],
    [' ALP ', ['Projects/Alpha']],
    ['projects/b', ['Projects/Beta']],
    ['projects', ['Projects', 'Projects/Alpha', 'Projects/Beta']],
    ['postein', ['Inbox']],
  ] as const) {
    await search.fill(text)
    expect(
      page
        .getByRole('option')
        .elements()
        .map(row => row.textContent?.trim()),
    ).toEqual(rows)
  }
  // The inbox is the current folder, so neither Enter nor a click may select it. `force` skips the
  // wait for the row to become actionable.
  await userEvent.keyboard('{Enter}')
  await page.getByRole('option').click({ force: true })
  expect(events).toEqual([])

  await search.fill('pro')
  // "pro" lists Projects, Alpha and Beta in this order, so one step down from the first row
  // reaches Alpha.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(events).toEqual(['select Alpha', 'close'])
})

test('a search also shows the end of a long path, which distinguishes two folders', async () => {
  const children = [exampleFolder('Contracts 2025'), exampleFolder('Contracts 2026')]
  const { search } = showPicker([exampleFolder('Correspondence with the building authority', { children })])
  await search.fill('contracts')
  const path = page.getByText('Correspondence with the building authority/Contracts 2026')
  await expect.element(path).toBeVisible()
  // Text that is cut off still passes as visible. Only a content width within the box proves that
  // the end of the path shows.
  expect(path.element().scrollWidth).toBeLessThanOrEqual(path.element().clientWidth)
})

test('a search without a match becomes the name of a new folder, and Escape closes one thing at a time', async () => {
  const { events, host, search } = showPicker()
  await search.fill(' Invoices ')
  await expect.element(page.getByText('No folder found')).toBeVisible()
  await page.getByRole('button', { name: 'New folder' }).click()
  // Nothing is typed first: Enter submits the name taken from the search, without its outer
  // spaces.
  await userEvent.keyboard('{Enter}')
  host.createPending = true
  await expect.element(page.getByRole('textbox')).toBeDisabled()
  Object.assign(host, { createPending: false, createError: 'It exists already' })
  await expect.element(page.getByRole('alert')).toHaveTextContent('It exists already')

  // The slash is refused inside the picker, so no second `create` event follows.
  await userEvent.keyboard('a/b{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('A folder name cannot contain “/”.')
  await userEvent.keyboard('{Escape}')
  expect(events).toEqual(['create Invoices'])
  await userEvent.keyboard('{Escape}')
  expect(events).toEqual(['create Invoices', 'close'])
})
