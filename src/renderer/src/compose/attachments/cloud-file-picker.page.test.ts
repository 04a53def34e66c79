/*
 * Runs the attach menu and the cloud file picker together in a browser page, with a bridge that
 * answers in place of the main process. A pick in the menu sets the shared source, which makes the
 * picker visible, and closing the picker clears it again. What the components emit and what is
 * tracked is gathered in two lists that the tests compare. Where timing matters, a test holds back
 * an answer and releases it after the user has moved on.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { registerDismiss, useDismissCommand } from '#renderer/core/dismiss-command.ts'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import {
  type CloudFileEntry,
  type CloudFileSource,
  GOOGLE_DRIVE_REAUTH_CODE,
  type GoogleDrivePage,
  type GoogleDriveQuery,
} from '#shared/types/cloud-files.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AttachSourceMenu from '../attach-source-menu.vue'
import CloudFilePicker from './cloud-file-picker.vue'

type DriveAnswer = IpcResult<GoogleDrivePage>

/**
 * The name is also the key, so the same name on two pages means the same file. The size of 2048 is
 * what appears as 2 KB.
 */
const file = (name: string, fields: Partial<CloudFileEntry> = {}): CloudFileEntry => ({
  source: 'gdrive',
  key: name,
  name,
  isDir: false,
  size: 2048,
  ...fields,
})
const folder = (name: string) => file(name, { isDir: true, size: 0, driveFileId: `id of ${name}` })
const listed = (...entries: readonly CloudFileEntry[]): DriveAnswer => ({ success: true, data: { entries } })
/**
 * Without a code this is an ordinary failure; the code for an expired consent leads to another
 * message.
 */
const failed = (code?: string): DriveAnswer => ({
  success: false,
  error: { message: 'HTTP 500', ...(code && { code }) },
})

/** A composer with the attach button and the picker that it opens, connected as in every host. */
const showComposer = (
  listGoogleDrive: (query: GoogleDriveQuery) => DriveAnswer | Promise<DriveAnswer>,
  connections = { gdrive: true, sharepoint: false },
) => {
  setDefaultBindings(DEFAULT_BINDINGS)
  // The installer returns its own removal, which runs when the test ends, so no dispatcher is left
  // to answer the keys of the next test.
  onTestFinished(installShortcutDispatcher())
  const heard: unknown[] = []
  const events: string[] = []
  openPageBridge({
    cloudFiles: {
      // Answers with the very object that showComposer returns, so a test can connect another
      // drive later by changing it.
      getConnections: () => ({ success: true, data: connections }),
      listGoogleDrive,
      // The first entry is named after the requested path, so the list itself shows which folder
      // was asked for.
      listOrvisto: path => ({
        success: true,
        data: [file(path, { source: 'orvisto' }), file('Plans', { source: 'orvisto', isDir: true })],
      }),
      startGoogleDriveReauth: () => ({ success: true, data: true }),
    },
    tracking: {
      // Keeps the name and the bare values of the properties, joined by spaces in the order in
      // which they were given.
      event: (name, properties) => {
        events.push([name, ...Object.values(properties ?? {})].join(' '))
        return { success: true, data: true }
      },
    },
  })
  const source = ref<CloudFileSource>()
  showComponent({
    setup() {
      useDismissCommand(() => true)
      useKeymapContext('compose.open')
      // Hears an Escape that neither the menu nor the picker has taken.
      onTestFinished(registerDismiss('composer', () => heard.push('composer closed')))
      return () => [
        h(AttachSourceMenu, {
          onPick: picked => {
            heard.push(picked)
            // Local files need no picker, so the source stays unset for them.
            if (picked !== 'local') source.value = picked
          },
        }),
        h(CloudFilePicker, {
          visible: source.value !== undefined,
          source: source.value ?? 'gdrive',
          onSelect: files => heard.push(files.map(({ name }) => name)),
          onClose: () => {
            source.value = undefined
          },
        }),
      ]
    },
  })
  return { heard, events, connections }
}

const attach = page.getByRole('button', { name: 'Attach' }).first()
const dialog = page.getByRole('dialog')
/** The accessible name of a file's option includes its size. */
const option = (name: string) => dialog.getByRole('option', { name: new RegExp(`^${name}( 2 KB)?$`) })
/**
 * Reads only the name element, since the text of an option can also hold the size. The order is
 * the one on screen.
 */
const shownNames = () =>
  dialog
    .getByRole('option')
    .elements()
    .map(element => element.querySelector('.one-line')?.textContent)

const openDrive = async () => {
  await attach.click()
  await page.getByRole('menuitem', { name: 'Google Drive' }).click()
}

test('the menu offers what is connected, as it is each time', async () => {
  const { heard, connections } = showComposer(() => listed())
  await attach.click()
  const items = page.getByRole('menuitem')
  await expect
    .poll(() => items.elements().map(item => item.textContent?.trim()))
    .toEqual(['This computer', 'Orvisto', 'Google Drive'])
  await items.first().click()
  expect(heard).toEqual(['local'])
  // The menu was opened once already, so SharePoint can only appear if the connections are asked
  // for again.
  connections.sharepoint = true
  await attach.click()
  await expect.element(items.nth(3)).toHaveTextContent('SharePoint')
})

test('files can be picked by keyboard alone, and each Escape closes one layer', async () => {
  const { heard } = showComposer(({ folderId }) =>
    folderId === 'root'
      ? listed(
          file('plan 10.pdf'),
          file('Plan 9.pdf'),
          folder('Zoo'),
          file('Form', { mimeType: 'application/vnd.google-apps.form' }),
        )
      : listed(file('Ape.png'), file('bear.png'), folder('Cats')),
  )
  const keys = (text: string) => userEvent.keyboard(text)
  attach.element().focus()
  await keys('{Enter}')
  await keys('{Escape}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  // The menu starts on its first item, so two steps down reach Google Drive, the third.
  await keys('{Enter}{ArrowDown}{ArrowDown}{Enter}')
  // The shared folder leads, then come folders, then files. Capitals do not matter, and numbers
  // sort by value, so 9 precedes 10.
  await expect.poll(shownNames).toEqual(['Shared with me', 'Zoo', 'Form', 'Plan 9.pdf', 'plan 10.pdf'])
  // A Google form is listed but cannot be picked.
  await expect.element(option('Form')).toBeDisabled()

  // Typing reaches the folder whatever its capitals, and Enter opens it.
  await keys('zoo{Enter}')
  await expect.poll(shownNames).toEqual(['Cats', 'Ape.png', 'bear.png'])
  // End goes to bear.png and Enter picks it without closing the dialog; one step up, the space bar
  // adds Ape.png.
  await keys('{End}{Enter}{ArrowUp} ')
  await expect.element(option('Ape.png')).toHaveAttribute('aria-selected', 'true')
  await keys('{Tab}{Enter}')
  // The files arrive in the order of the list, although bear.png was picked first.
  expect(heard).toEqual(['gdrive', ['Ape.png', 'bear.png']])
  await expect.element(dialog).not.toBeInTheDocument()
  expect(document.activeElement).toBe(attach.element())

  await openDrive()
  await option('Zoo').click()
  await dialog.getByRole('button', { name: 'My Drive' }).click()
  // The clicked option vanished with its listing, yet the focus must not fall out of the dialog.
  expect(dialog.element().contains(document.activeElement)).toBe(true)
  await keys('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  // The first Escape belongs to the picker alone; only the next one gets through to the composer.
  expect(heard).not.toContain('composer closed')
  await keys('{Escape}')
  expect(heard.at(-1)).toBe('composer closed')
})

test('a double click picks a file, but none in a folder that it opens', async () => {
  showComposer(({ folderId }) =>
    folderId === 'root' ? listed(folder('Plans'), file('a')) : listed(file('b'), file('c'), file('d')),
  )
  await openDrive()
  // If each click simply toggled the file, the second would undo the first.
  await option('a').dblClick()
  await expect.element(option('a')).toHaveAttribute('aria-selected', 'true')
  // The first click already opens the folder, so the second can land on a row of the new listing
  // and must not pick it.
  await option('Plans').dblClick()
  await expect.poll(shownNames).toEqual(['b', 'c', 'd'])
  expect(dialog.getByRole('option', { selected: true }).elements()).toEqual([])
})

test('a folder that is left before its listing answers never shows', async () => {
  const late = Promise.withResolvers<DriveAnswer>()
  showComposer(({ folderId }) => (folderId === 'root' ? listed(folder('Slow'), file('a')) : late.promise))
  await openDrive()
  await option('Slow').click()
  await expect.element(dialog.getByText('Loading…')).toBeInTheDocument()
  await dialog.getByRole('button', { name: 'My Drive' }).click()
  await expect.element(option('Slow')).toBeVisible()
  // By now the root is shown again, so this answer belongs to a folder that is no longer open.
  late.resolve(listed(file('late')))
  await late.promise
  await expect.poll(shownNames).toEqual(['Shared with me', 'Slow', 'a'])
})

test('further pages join the list, each file once, unless the user has gone on', async () => {
  const late = Promise.withResolvers<DriveAnswer>()
  // Used up in the order of the requests: first page, failed second page, the same page again, a
  // third page held back, and the shared folder.
  const answers: (DriveAnswer | Promise<DriveAnswer>)[] = [
    { success: true, data: { entries: [file('b'), file('d')], nextPageToken: '2' } },
    failed(),
    { success: true, data: { entries: [file('a'), file('b'), file('c')], nextPageToken: '3' } },
    late.promise,
    listed(file('x')),
  ]
  const { events } = showComposer(() => answers.shift() ?? failed())
  await openDrive()
  const more = dialog.getByRole('button', { name: 'Show more' })
  await more.click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The next files could not be loaded.')
  // The failure leaves the button and the loaded files in place, so the same step can be repeated.
  await more.click()
  // The new page is sorted into the list instead of added below it: a moves ahead of b, and b,
  // which came on both pages, appears once.
  await expect.poll(shownNames).toEqual(['Shared with me', 'a', 'b', 'c', 'd'])
  await more.click()
  await option('Shared with me').click()
  await expect.poll(shownNames).toEqual(['x'])
  late.resolve(listed(file('late')))
  // Only outcomes are compared, without the events for a start. The last one shows that the late
  // page was noticed and discarded.
  await expect
    .poll(() => events.filter(event => !event.includes('started')))
    .toEqual([
      'attachment_gdrive_load_more_failed false request_failed',
      'attachment_gdrive_load_more_succeeded false 3 true',
      'attachment_gdrive_shared_opened cloud_picker',
      'attachment_gdrive_load_more_failed false superseded',
    ])
  // The wait for the superseded event ensures that the late answer has been dealt with, so one
  // look without polling is enough.
  expect(shownNames()).toEqual(['x'])
})

test('a failed listing and an expired consent say what to do, and a refresh lists again', async () => {
  // The plain failure advises a refresh, the one with the code offers to give permission, and the
  // third answer is a normal listing.
  const answers = [failed(), failed(GOOGLE_DRIVE_REAUTH_CODE), listed(file('a'))]
  showComposer(() => answers.shift() ?? failed())
  await openDrive()
  await expect
    .element(dialog.getByRole('alert'))
    .toHaveTextContent('These files could not be loaded. Refresh to try again.')
  const refresh = dialog.getByRole('button', { name: 'Refresh' })
  await refresh.click()
  await dialog.getByRole('button', { name: 'Give permission' }).click()
  await expect.element(dialog.getByText(/Continue in your browser/)).toBeVisible()
  // The consent is given outside the picker, so the test asks for the new listing itself.
  await refresh.click()
  await expect.poll(shownNames).toEqual(['Shared with me', 'a'])
})

test('a folder of the own drive without a path lies below the one that shows it', async () => {
  showComposer(() => listed())
  await attach.click()
  await page.getByRole('menuitem', { name: 'Orvisto' }).click()
  // The entry Plans carries no path, so each step must join its name to the open folder: "/" leads
  // to "/Plans", and that to "/Plans/Plans".
  for (const path of ['/', '/Plans', '/Plans/Plans']) {
    await expect.element(option(path)).toBeVisible()
    await option('Plans').first().click()
  }
})
