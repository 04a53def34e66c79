/*
 * Drives the forwarding dialog in a real page, mostly by keyboard, against a bridge whose answers
 * the tests control. showDialog mounts the dialog and hands back the recorded forwards, the
 * switchable answers and two refs for the open dialog and the visible screen. A test changes those
 * answers between steps and then reads the outcome from the page or from the recorded captions.
 * The bridge refuses every forward, so the dialog stays open after sending and its error state can
 * be checked.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { measureCaretRect } from '#renderer/composables/caret-rect.ts'
import { areShortcutsSuspended } from '#renderer/core/keymap/suspension.ts'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import type { DezarudDirectorySnapshot, DezarudMember, DezarudSelection } from '#shared/types/dezarud.ts'
import type { DezarudForward } from '#shared/types/dezarud-forward.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import ForwardToDezarudDialog from './forward-to-dezarud-dialog.vue'

const workspace = { id: 'srv', slug: 'studio', name: 'Studio' }
const channelNamed = (name: string) => ({ workspace, channel: { id: name.toLowerCase(), name } })
const DESK = {
  id: 'desk',
  serverId: 'srv',
  serverSlug: 'studio',
  serverName: 'Studio',
  displayName: 'Drawing desk',
  description: 'Looks up plans',
  avatar: '',
  pixel: [],
  channels: [],
}
/**
 * Five channels and one agent give six destinations, one more than can be chosen. The first
 * channel is named with a leading # but is looked up as /^Design/, so the dialog has to show it
 * without that sign.
 */
const DIRECTORY: DezarudDirectorySnapshot = {
  agents: [DESK],
  fetchedAt: 1,
  ownerId: 'ada',
  serverIds: ['srv'],
  channels: ['#Design', 'Office', 'Lunch', 'Garden', 'Music'].map(channelNamed),
}
/**
 * A successful answer without workspaces. It keeps its fetchedAt of 1, whereas the empty cache
 * below has null and so counts as never loaded.
 */
const NOTHING: DezarudDirectorySnapshot = { ...DIRECTORY, agents: [], serverIds: [], channels: [] }
const person = (actorId: string, displayName: string): DezarudMember => ({
  actorId,
  serverId: 'srv',
  displayName,
})
/**
 * The first two share a name, so only the id in the sent caption proves which of them was chosen.
 * The query "elif" matches all three, the surname only two.
 */
const PEOPLE = [person('e1', 'Elif Aydin'), person('e2', 'Elif Aydin'), person('e3', 'Elif')]

const dialog = page.getByRole('dialog', { name: 'Forward to Dezarud' })
const question = page.getByRole('alertdialog')
const search = dialog.getByRole('combobox')
const note = dialog.getByRole('textbox', { name: 'Your note' })
const send = dialog.getByRole('button', { name: 'Forward', exact: true })
const destination = (name: string | RegExp) => dialog.getByRole('option', { name })
/** Finds people beside the note. Their list is the last one in every language. */
const found = (name: RegExp) => page.getByRole('listbox').last().getByRole('option', { name })
const press = (keys: string) => userEvent.keyboard(keys)

const showDialog = async (
  directory: IpcResult<DezarudDirectorySnapshot> = { success: true, data: DIRECTORY },
) => {
  await page.viewport(900, 760)
  // The bridge reads this object at each request, so a test can change an answer while the dialog
  // is open. The promise in holds is already fulfilled and delays a forward only if a test
  // replaces it.
  const main = { directory, hasPeople: true, holds: Promise.resolve(), directoryReads: 0 }
  const sent: DezarudForward[] = []
  openPageBridge({
    auth: { getSession: async () => null },
    nativeAgent: {
      dezarudAgentsCached: async () => ({ success: true, data: { ...NOTHING, fetchedAt: null } }),
      dezarudAgents: async () => {
        main.directoryReads++
        return main.directory
      },
      dezarudMemberSearch: async ({ query }) =>
        main.hasPeople
          ? {
              success: true,
              data: PEOPLE.filter(({ displayName }) =>
                displayName.toLowerCase().includes(query.toLowerCase()),
              ),
            }
          : { success: false, error: { message: 'offline' } },
      // The selection is spread last, so a channelId of its own replaces "direct".
      dezarudResolve: async (selection: DezarudSelection) => ({
        success: true,
        data: { channelId: 'direct', ...selection },
      }),
    },
    mail: {
      // The forward is recorded before the wait, so a test can see it in sent while its answer is
      // still held back.
      forwardToDezarud: async forward => {
        sent.push(forward)
        await main.holds
        return { success: false, error: { message: 'refused' } }
      },
    },
  })
  // Two separate ways to disappear: isOpen removes the dialog altogether, while isScreenShown only
  // tells it that its screen is hidden and leaves it mounted.
  const [isOpen, isScreenShown] = [ref(true), ref(true)]
  showComponent({
    setup() {
      provideScreenShown(() => isScreenShown.value)
      return () =>
        isOpen.value
          ? h(ForwardToDezarudDialog, {
              detail: exampleEmail('m1', 0),
              provider: 'gmail',
              onClose: () => {
                isOpen.value = false
              },
            })
          : null
    },
  })
  return { main, sent, isOpen, isScreenShown }
}

test('a message can be forwarded with the keyboard alone, and each Escape closes one layer', async () => {
  const { sent, isOpen } = await showDialog()
  await expect.element(search).toHaveFocus()
  await expect.element(send).toBeDisabled()
  await expect.element(destination(/^Design/)).toBeVisible()
  await press('off{Enter}')
  await expect.element(dialog.getByRole('button', { name: 'Remove Office' })).toBeVisible()

  await note.click()
  // An unfinished mention opens the list of people. The first Escape may close only that list, and
  // typing on must still reach the note.
  await press('See @el')
  await expect.element(found(/Elif/).first()).toBeVisible()
  await press('{Escape}')
  await expect.element(found(/Elif/).first()).not.toBeInTheDocument()
  await press('i')
  await expect.element(dialog).toBeVisible()
  await press(' @eli')
  await expect.element(found(/Elif/).nth(1)).toBeVisible()
  // With the list open, Control+Enter picks the highlighted person instead of sending, which is
  // why sent is still empty afterwards.
  await press('{ArrowDown}{ArrowDown}{Control>}{Enter}{/Control}')
  await expect.element(note).toHaveValue('See @eli @Elif Aydin ')
  expect(sent).toEqual([])

  // No list is open now, so Escape asks before the note is discarded. A second Escape answers that
  // question with no and returns the focus to the note.
  await press('{Escape}')
  await expect.element(question).toBeVisible()
  await press('{Escape}')
  await expect.element(question).not.toBeInTheDocument()
  await expect.element(note).toHaveFocus()
  await press('{Control>}{Enter}{/Control}')
  await expect.poll(() => sent).toMatchObject([{ channelId: 'office', caption: 'See @eli <@e2> ' }])
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('This could not be forwarded. Try again.')
  await expect.element(dialog.getByRole('img', { name: /^This could not be forwarded/ })).toBeVisible()

  // The refused message still has its note and recipient, so closing asks again. Only Discard
  // reaches onClose.
  await dialog.getByRole('button', { name: 'Close' }).click()
  await question.getByRole('button', { name: 'Discard' }).click()
  expect(isOpen.value).toBe(false)
})

test('the note is unchanged after a visit to another screen', async () => {
  const { isScreenShown } = await showDialog()
  await note.fill('See the second page')
  await userEvent.keyboard('{Escape}')
  const question = page.getByRole('alertdialog')
  await expect.element(question).toBeVisible()
  // The question is open at this moment and must vanish with the screen. isOpen stays true, so the
  // dialog keeps its state and the note can return.
  isScreenShown.value = false
  await expect.element(question).not.toBeInTheDocument()
  await expect.element(note).not.toBeInTheDocument()
  // A hidden dialog must not keep the shortcuts of the other screen switched off.
  await expect.poll(() => areShortcutsSuspended.value).toBe(false)
  isScreenShown.value = true
  await expect.element(note).toHaveValue('See the second page')
})

test('distinguishes a missing, a loading and an unreachable workspace, and loads it again', async () => {
  const { main } = await showDialog({ success: false, error: { message: 'offline' } })
  await expect.element(dialog.getByRole('status')).toMatchTextContent(/could not be loaded/)
  // The directory still fails here, so this retry changes nothing except that the focus has to
  // land in the search field.
  await dialog.getByRole('button', { name: 'Try again' }).click()
  await expect.element(search).toHaveFocus()
  main.directory = { success: true, data: NOTHING }
  await dialog.getByRole('button', { name: 'Try again' }).click()
  await expect.element(dialog.getByRole('status')).toMatchTextContent(/belong to no Dezarud workspace/)
  await expect.element(send).not.toBeInTheDocument()
  // Nothing has been entered, so Escape closes the dialog without a question.
  await press('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
})

test('a name that was typed offline is searched once the workspaces are known', async () => {
  const { main } = await showDialog({ success: false, error: { message: 'offline' } })
  await expect.element(dialog.getByRole('status')).toMatchTextContent(/could not be loaded/)
  await search.fill('Aydin')
  // The search requests the directory too.
  await expect.poll(() => main.directoryReads).toBe(2)
  // The bridge counts a read and takes its answer in the same step. After two reads, both the
  // opening and the search have received the failure, so only the retry can deliver the working
  // directory, and the typed name has to be searched without being typed again.
  main.directory = { success: true, data: DIRECTORY }
  await dialog.getByRole('button', { name: 'Try again' }).click()
  await expect.element(destination(/Elif Aydin/).first()).toBeVisible()
})

test('no sixth recipient can be chosen, and nothing can be changed or closed while the message is being sent', async () => {
  const { main, sent } = await showDialog()
  // Keeps the first forward unanswered, so that the state during sending can be examined for as
  // long as needed.
  const held = Promise.withResolvers<void>()
  main.holds = held.promise
  for (const name of [/^Design/, /^Office/, /^Lunch/, /^Garden/, /^Music/]) await destination(name).click()
  await expect.element(destination(/^Drawing desk/)).toHaveAttribute('aria-disabled', 'true')
  await destination(/^Music/).click()
  // However these two clicks change the choice, five recipients must remain, because five forwards
  // are counted at the end.
  await destination(/^Drawing desk/).click()
  await send.click()
  // One forward while the first answer is held back, and five once it is released: they go out one
  // after the other, and a refusal does not stop the rest.
  await expect.poll(() => sent.length).toBe(1)
  await expect.element(dialog.getByRole('button', { name: 'Remove Design' })).toBeDisabled()
  // While sending, Escape neither closes the dialog nor asks whether to discard.
  await press('{Escape}')
  await expect.element(question).not.toBeInTheDocument()
  held.resolve()
  await expect.element(dialog.getByRole('alert')).toBeVisible()
  expect(sent).toHaveLength(5)
  await dialog.getByRole('button', { name: 'Remove Design' }).click()
  await expect.element(search).toHaveFocus()
})

test('an emoji is inserted at the caret unless the note is full, and removing a mention removes its person', async () => {
  const { sent } = await showDialog()
  await destination(/^Design/).click()
  await note.fill('ab')
  // Puts the caret between the two letters, so an emoji that was merely appended would give a
  // different value.
  await press('{ArrowLeft}')
  const emoji = dialog.getByRole('button', { name: 'Add an emoji' })
  const choices = page.getByRole('dialog', { name: 'Add an emoji' })
  await emoji.click()
  await expect.element(choices.getByRole('button', { name: '👍' })).toHaveFocus()
  await press('{Shift>}{Tab}{/Shift}{Enter}')
  await expect.element(note).toHaveValue('a🎉b')
  // Typing goes on right behind the emoji, so choosing one has to return both the focus and the
  // caret to the note.
  await press('!')
  await expect.element(note).toHaveValue('a🎉!b')
  await emoji.click()
  // This Escape belongs to the emoji choices: they close, their button gets the focus, and the
  // dialog stays.
  await press('{Escape}')
  await expect.element(emoji).toHaveFocus()
  await expect.element(dialog).toBeVisible()

  // The emoji counts as two UTF-16 units, so 3999 + 2 = 4001 would exceed the limit of 4000. The
  // note must stay as it is, not receive half an emoji.
  await note.fill('x'.repeat(3999))
  await emoji.click()
  await choices.getByRole('button', { name: '👀' }).click()
  await expect.element(note).toHaveFocus()
  await expect.element(note).toHaveValue('x'.repeat(3999))

  await note.fill('@elif')
  await found(/Elif/).first().click()
  await press('and @elif')
  await found(/Elif/).nth(1).click()
  await expect.element(note).toHaveValue('@Elif Aydin and @Elif Aydin ')
  // Deleting the @ breaks the first mention, so its name is sent as plain text. The second keeps
  // its person, although its position has moved by one.
  await press('{Home}{Delete}{Control>}{Enter}{/Control}')
  await expect.poll(() => sent).toMatchObject([{ caption: 'Elif Aydin and <@e2> ' }])
})

test('undo removes an emoji or a mention, and restores the text that it has replaced', async () => {
  await showDialog()
  const undo = '{Control>}z{/Control}'
  await note.click()
  // The whole text is selected when the emoji is chosen, so the emoji replaces it. A single undo
  // has to bring all of it back.
  await press('See below @elif{Control>}a{/Control}')
  await dialog.getByRole('button', { name: 'Add an emoji' }).click()
  await press('{Enter}')
  await expect.element(note).toHaveValue('👍')
  await press(`${undo}{End}`)
  await expect.element(note).toHaveValue('See below @elif')
  await found(/Elif/).first().click()
  await expect.element(note).toHaveValue('See below @Elif Aydin ')
  await press(undo)
  await expect.element(note).toHaveValue('See below @elif')
})

test('undo restores people together with their names, and keeps the one who was mentioned before', async () => {
  const { sent } = await showDialog()
  const undo = '{Control>}z{/Control}'
  await destination(/^Design/).click()
  await note.click()
  await press('@elif')
  await found(/Elif/).first().click()
  await expect.element(note).toHaveValue('@Elif Aydin ')
  await press('@elif')
  await found(/Elif/).nth(1).click()
  await expect.element(note).toHaveValue('@Elif Aydin @Elif Aydin ')
  await press(undo)
  await expect.element(note).toHaveValue('@Elif Aydin @elif')
  await press('{Control>}a{/Control}x')
  await press(undo)
  await expect.element(note).toHaveValue('@Elif Aydin @elif')
  await send.click()
  await expect.poll(() => sent).toMatchObject([{ caption: '<@e1> @elif' }])
})

test('a mention in a full note replaces the last words', async () => {
  await showDialog()
  // The note starts with 6 + 3993 = 3999 characters. The full name with its @ takes 11 instead of
  // 5, which would make 4005, so five of the 3993 letters at the end are dropped: 11 + 1 + 3988 =
  // 4000.
  await note.fill(`@elif ${'x'.repeat(3993)}`)
  await press('{Control>}{Home}{/Control}{ArrowRight>5/}')
  await found(/Elif/).first().click()
  await expect.element(note).toHaveValue(`@Elif Aydin ${'x'.repeat(3988)}`)
})

test('people are found for the rest of a shortened name, and the text after it stays', async () => {
  await showDialog()
  await note.fill('@elifxyz later')
  await press('{Home}{ArrowRight>5/}')
  await expect.element(page.getByText('Nobody found')).toBeVisible()
  // Control+Delete removes "xyz", and people are found again. The space before "later" is already
  // there, so choosing a person must not add a second one.
  await press('{Control>}{Delete}{/Control}')
  await expect.element(note).toHaveValue('@elif later')
  await found(/Elif/).first().click()
  await expect.element(note).toHaveValue('@Elif Aydin later')
})

test.for(['en-US', 'ar-EG'] as const)(
  'a mention is highlighted at its place in the scrolled note: %s',
  async locale => {
    await speak(locale)
    await showDialog()
    const field = document.querySelector('textarea')
    if (!field) throw new Error('The note shows')
    // Nine right-to-left lines push the mention far enough down that the note has to scroll, and
    // the mention follows left-to-right text on its own line.
    const before = `${'مرحبا\n'.repeat(9)}Hello, `
    await userEvent.fill(field, `${before}@elif`)
    await found(/Elif/).first().click()
    await expect.poll(() => field.value).toBe(`${before}@Elif Aydin `)
    // The mention ends before the space that was added after it, so its right edge should meet the
    // caret position at length - 1. The larger of the horizontal and vertical gaps counts.
    const distance = () => {
      const mark = document.querySelector('.is-mention')?.getBoundingClientRect()
      const caret = measureCaretRect(field, field.value.length - 1)
      if (!mark || !caret) throw new Error('The mention shows')
      return Math.max(Math.abs(mark.right - caret.left), Math.abs(mark.top - caret.top))
    }
    expect(field.scrollTop).toBeGreaterThan(0)
    await expect.poll(distance).toBeLessThan(5)
  },
)
