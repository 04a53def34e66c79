/*
 * Exercises the conversation list in a narrow column of a real page, with a small simulated server
 * behind the bridge. openHistory mounts the list and answers its requests from a server object
 * that the tests change while the list is shown. The bridge tracks how many conversations the
 * device has stored: refreshing the head resets that number, and each further page raises it by
 * 50. Tests refresh the list through window focus, a return to the screen or pushed network
 * events, then read the drawn rows.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, h, nextTick, shallowReactive } from 'vue'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { AgentRecent } from '#shared/types/agent-home.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import ConversationHistory from './conversation-history.vue'

const HOUR_MS = 3_600_000
const PAGE_SIZE = 50
const NO_CONNECTION = { success: false, error: { message: 'No connection' } } as const

/**
 * The id comes from the first argument even if fields contains another name. A conversation made
 * as "Porto" with the name "Travel" is therefore the same one renamed.
 */
const conversation = (name: string, hoursAgo = 0, fields: Partial<AgentRecent> = {}): AgentRecent => ({
  id: `id-${name}`,
  name,
  updateTime: new Date(Date.now() - hoursAgo * HOUR_MS).toISOString(),
  unread: false,
  ...fields,
})

type Server = {
  rows: readonly AgentRecent[]
  /**
   * If set, deletions fail with this message.
   */
  refusal?: string
  /** The number of conversations that the device has stored. */
  cached?: number
  /**
   * No connection. Loading fails, and a list that is opened in this state starts with nothing
   * stored.
   */
  isOut?: boolean
  /** Another screen is visible. */
  isHidden?: boolean
}

/** Shows the list in a column of the window, and answers its requests. */
const openHistory = (server: Server, props: Record<string, unknown> = {}) => {
  let cached = server.isOut ? 0 : (server.cached ?? server.rows.length)
  let pagesRead = 0
  const chosen: string[] = []
  const success = <Data>(data: Data) => ({ success: true, data }) as const
  const serverHasMore = () => cached < server.rows.length
  const { push } = openPageBridge({
    nativeAgent: {
      // Hands out at most 200 rows, while total still reports everything that is stored.
      recentsListCache: () =>
        success({
          items: server.rows.slice(0, Math.min(cached, 200)),
          total: cached,
          unreadTotal: 0,
          hasMore: false,
        }),
      // A refresh starts again from the first stored rows, so pages that were loaded earlier no
      // longer count.
      recentsSyncHead: () => {
        if (server.isOut) return NO_CONNECTION
        cached = server.cached ?? server.rows.length
        return success({ serverHasMore: serverHasMore(), fetched: 0 })
      },
      // Failed attempts are counted too. From 50 stored rows, three pages lead to 100, 150 and
      // 200, and there the server reports no more even if it has further rows.
      recentsSyncMore: () => {
        pagesRead++
        if (server.isOut) return NO_CONNECTION
        cached += PAGE_SIZE
        return success({ serverHasMore: serverHasMore() && cached < 200, fetched: PAGE_SIZE })
      },
      recentsDelete: ({ id }) => {
        if (server.refusal) return { success: false, error: { message: server.refusal } }
        server.rows = server.rows.filter(row => row.id !== id)
        cached = server.rows.length
        return success(true)
      },
    },
  })
  // The fixed height of 600 pixels decides how many rows fit, and with that when the list scrolls
  // or asks for more.
  const column = { style: 'position: fixed; inset: 0 auto 0 0; inline-size: 260px; block-size: 600px' }
  const onSelect = (id: string) => void chosen.push(id)
  showComponent(
    defineComponent(() => {
      // A change of isHidden is noticed only if the server object is reactive, so a test that
      // switches screens has to pass a reactive one.
      provideScreenShown(() => !server.isHidden)
      return () => h('div', column, h(ConversationHistory, { ...props, onSelect }))
    }),
  )
  return { push, chosen, pagesRead: () => pagesRead }
}

const row = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Reads only the rows that are drawn at the moment, which in a long list are not all of them.
 */
const names = () =>
  [...document.querySelectorAll('li button:first-child')].map(button => button.textContent.trim())
/**
 * Scrolls to the present end, which may load more and move that end. Tests therefore poll it until
 * the expected row shows.
 */
const showsAtEnd = (name: string) => {
  const scroller = document.querySelector('ul')?.parentElement
  scroller?.scrollTo({ top: scroller.scrollHeight })
  return names().includes(name)
}
const focused = () => document.activeElement?.textContent.trim()
const toasts = () => useAppToast().toasts.value.map(({ text }) => text)

test('conversations that another device has created, renamed or deleted are updated once the user is back', async () => {
  const server = shallowReactive<Server>({ rows: [conversation('Lot 3'), conversation('Lot 4')] })
  openHistory(server)
  await expect.poll(names).toEqual(['Lot 3', 'Lot 4'])
  server.rows = [conversation('Porto'), conversation('Lot 3')]
  window.dispatchEvent(new Event('focus'))
  await expect.poll(names).toEqual(['Porto', 'Lot 3'])
  server.isHidden = true
  // Lets the list notice that it is hidden. If both changes fell into one tick, it could miss them
  // and would not refresh.
  await nextTick()
  server.rows = [conversation('Porto', 0, { name: 'Travel' })]
  server.isHidden = false
  await expect.poll(names).toEqual(['Travel'])
})

test('a conversation can be found, opened and deleted with the keyboard alone', async () => {
  const rows = ['Offer for lot 3', 'Untitled', 'Lot 4', 'Travel to Porto'].map(name => conversation(name))
  const { chosen } = openHistory({ rows })
  await expect.element(row('New conversation')).toBeVisible()
  await page.getByRole('searchbox').click()
  // Capitals and surrounding spaces must not matter: " LOT " finds two of the four names.
  await userEvent.keyboard(' LOT ')
  await expect.poll(names).toEqual(['Offer for lot 3', 'Lot 4'])
  await userEvent.keyboard('{Tab}{ArrowDown}{Enter}')
  expect(chosen).toEqual(['id-Lot 4'])

  await userEvent.keyboard('{Tab}{Enter}')
  await expect.poll(focused).toBe('Rename')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  // Expects the focus on the button for more actions and leaves it on Cancel, so an accidental
  // Enter deletes nothing.
  const askToDelete = async () => {
    await userEvent.keyboard('{Enter}')
    await expect.poll(focused).toBe('Rename')
    await userEvent.keyboard('{ArrowDown}{Enter}')
    await expect.poll(focused).toBe('Cancel')
  }
  await askToDelete()
  // Cancelling returns the focus to the button that opened the menu, which the next call relies
  // on.
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => document.activeElement?.ariaLabel).toBe('More actions')
  await askToDelete()
  await expect
    .element(page.getByRole('alertdialog').getByText('“Lot 4” and its files', { exact: false }))
    .toBeVisible()
  // Shift+Tab moves from Cancel to the button that deletes. The focus then goes to the remaining
  // search result, and after the last result is gone, to the search field.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}')
  await expect.poll(names).toEqual(['Offer for lot 3'])
  await expect.poll(focused).toBe('Offer for lot 3')
  await userEvent.keyboard('{Tab}')
  await askToDelete()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}')
  await expect.element(page.getByRole('searchbox')).toHaveFocus()

  await page.getByRole('searchbox').fill(' zebra ')
  await expect.element(page.getByText('No conversation is called “zebra”.')).toBeVisible()
})

test('a name that is cut off shows completely, until a search removes it', async () => {
  const name = 'Offer for the long wall behind the garden of lot 3'
  openHistory({ rows: [conversation(name)] })
  await row(name).hover()
  const tip = () => document.querySelector('.name-tip')?.textContent.trim()
  await expect.poll(tip).toBe(name)
  // The pointer stays where it is, so the tip has to disappear because its row does.
  await page.getByRole('searchbox').fill('zebra')
  await expect.poll(tip).toBeUndefined()
})

test('a conversation that could not be deleted returns to its place, and the user is told', async () => {
  const { push } = openHistory({
    rows: ['One', 'Two', 'Three'].map(name => conversation(name)),
    refusal: 'Only the owner can do this.',
  })
  const openMenu = async () => {
    await row('Two').hover()
    await page.getByRole('button', { name: 'More actions' }).nth(1).click()
  }
  await openMenu()
  // The menu is already open when the agent starts working, so its entry has to be disabled in
  // place, and enabled again once the pushed list is empty.
  push('nativeAgent', 'onGenerating', { projectIds: ['id-Two'] })
  const item = page.getByRole('menuitem', { name: 'Delete conversation' })
  await expect.element(item).toBeDisabled()
  await expect.element(item).toHaveAttribute('title', 'Wait until the agent has finished, or stop it first.')
  await expect.element(page.getByRole('img', { name: 'The agent is working' })).toBeVisible()
  push('nativeAgent', 'onGenerating', { projectIds: [] })
  await item.click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  // The user sees a general sentence and not the text of the server's refusal.
  await expect.poll(toasts).toEqual(['The conversation could not be deleted.'])
  expect(names()).toEqual(['One', 'Two', 'Three'])
})

test('a long history draws only rows near the visible area, and loads more at its end, up to 200', async () => {
  const rows = Array.from({ length: 3000 }, (_, number) => conversation(`No. ${number}`, number))
  const { pagesRead } = openHistory({ rows, cached: 50 })
  await expect.element(row('No. 0')).toBeVisible()
  await expect.poll(() => document.querySelectorAll('li').length).toBeLessThan(40)
  expect(pagesRead()).toBe(0)
  await expect.poll(() => showsAtEnd('No. 199')).toBe(true)
  // The 50 stored rows and three pages of 50 make 200, so No. 199 is the last one although the
  // server has 3000.
  expect([pagesRead(), names().includes('No. 200')]).toEqual([3, false])
  expect(document.querySelectorAll('li').length).toBeLessThan(40)
})

test('a short list loads more until it fills its space, but not while it is hidden or searched', async () => {
  const rows = Array.from({ length: 60 }, (_, number) => conversation(`No. ${number}`))
  const { pagesRead } = openHistory({ rows, cached: 2 })
  const column = document.querySelector('section')?.parentElement
  if (!column) throw new Error('There is no list')
  // A hidden column has no height, so the two rows cannot fill it. The list must not take that for
  // free space and load pages.
  column.hidden = true
  const isRefreshed = () =>
    document.querySelector('ul') && !document.querySelector('header [aria-disabled="true"]')
  await expect.poll(isRefreshed).toBe(true)
  // The list checks whether it fills its space after it was drawn.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  expect(pagesRead()).toBe(0)
  column.hidden = false
  // One page is enough: 2 + 50 = 52 rows fill the column.
  await expect.poll(pagesRead).toBe(1)
  await expect.poll(() => names().length).toBeGreaterThan(10)
  // Only 11 of the 52 loaded names contain this text, No. 1 and No. 10 to No. 19. A list that
  // became short through a search must not load more.
  await page.getByRole('searchbox').fill('No. 1')
  await expect.poll(names).toContain('No. 1')
  expect(pagesRead()).toBe(1)
})

test('conversations that could not be listed offline appear once the server answers', async () => {
  const rows = Array.from({ length: 70 }, (_, number) => conversation(`No. ${number}`, number))
  // A plain object is enough, because isOut is read anew at each request.
  const server = { rows, cached: 50, isOut: true }
  const { push } = openHistory(server)
  await expect.element(page.getByText(/will appear here/)).toBeVisible()
  server.isOut = false
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(row('No. 0')).toBeVisible()

  server.isOut = true
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  await expect.poll(() => showsAtEnd('No. 49')).toBe(true)
  // Waits until the failed request has ended the loading. Otherwise the connection could return
  // before the list had given up, and the last step would not show that it recovers.
  await expect.poll(() => useNativeAgentShellStore().recentsHasMore).toBe(false)
  server.isOut = false
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => showsAtEnd('No. 69')).toBe(true)
})
