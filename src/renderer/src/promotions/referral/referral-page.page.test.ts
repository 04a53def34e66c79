/*
 * Mounts the referral page in a browser and checks it through what a user can see, click and type.
 * Each test shapes an overview, usually with `overviewWith`, and hands it to `openReferralPage`,
 * which fakes the main process, mounts the page and waits until the invitation is visible. The
 * fake records every send request, so a test can compare what was chosen on the screen with what
 * was really asked for. The overview never changes after a send: a later read gets the same one
 * again.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import type {
  ReferralOverview,
  ReferralSendAnswer,
  ReferralSendRequest,
  SettlementPerson,
} from '#shared/types/referral.ts'
import { exampleOverview } from '#tests/support/example-campaign.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ReferralPage from './referral-page.vue'

/**
 * `as const` keeps `success` the literal `true`, which marks the answer as the successful kind.
 */
const ok = <Data>(data: Data) => ({ success: true, data }) as const
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * The match is not exact, because the accessible name of a row may hold more than the name of the
 * person.
 */
const checkbox = (name: string) => page.getByRole('checkbox', { name, exact: false })

type Person = Partial<ReferralOverview['roster']['recipients'][number]>

/**
 * Preselects two people at most, and leaves a quota of 5,000 so that even the test with 2,000
 * people stays within it.
 */
const overviewWith = (people: readonly Person[], preview = {}): ReferralOverview => {
  const overview = exampleOverview({ people: people.length, remaining: 5_000 })
  // The given fields are spread last and win over the defaults. Ids follow the position, so the
  // third person is `r2`, also when somebody before cannot be chosen.
  const recipients = people.map((person, index) => ({
    recipient_id: `r${index}`,
    name: `Person ${index}`,
    email: `p${index}@post.example`,
    selectable: true,
    ...person,
  }))
  const email = { subject: 'Come over', body_template: 'Hello', ...preview }
  return {
    ...overview,
    content: { ...overview.content, email_preview: email },
    selection: { max_selected: 2, default_selected: true },
    roster: { ...overview.roster, recipients },
    senders: [{ sender_identity_id: 's', from_address: 'ada@post.example', can_send: true }],
  }
}

/**
 * Returns `requests` and `closed` before anything has happened. Both are filled while the test
 * uses the page, so read them after the action in question.
 */
const openReferralPage = async (overview: ReferralOverview, earlier: readonly SettlementPerson[] = []) => {
  const requests: ReferralSendRequest[] = []
  // An object, because a plain number would be copied on return and would stay 0 in the test.
  const closed = { count: 0 }
  const send = (request: ReferralSendRequest): ReferralSendAnswer => {
    requests.push(request)
    const accepted = request.recipient_ids.length
    const reward = {
      state: 'granted',
      accepted_count: accepted,
      amount: 100 * accepted,
      expires_at: '',
    } as const
    // The overview lends the answer its settlement and quota, which the page takes over after an
    // accepted send. Their numbers therefore do not move with a send.
    const answer = { ...overview, request_id: 'a', batch_id: 'b', state: 'accepted', reward } as const
    const deliveries = request.recipient_ids.map(id => ({ recipient_id: id }))
    return { ...answer, accepted_count: accepted, deliveries }
  }
  // The bridge has to be there before the component is mounted, so that requests made while
  // mounting find it.
  openPageBridge({
    referral: {
      getOverview: () => ok(overview),
      getHistoryPage: () =>
        ok({ status: 0, api_version: 1, request_id: 'a', items: earlier, next_cursor: null }),
      send: request => ok(send(request)),
    },
    tracking: { event: () => ok(true) },
  })
  // The box is as high as the viewport, which bounds how many rows can be in view at once.
  showComponent(() =>
    h(
      'div',
      { style: 'display: flex; block-size: 100vh' },
      h(ReferralPage, { onClose: () => closed.count++ }),
    ),
  )
  // Waiting here matters for the tests that call `elements()`, which reads the page at once and
  // does not retry.
  await expect.element(page.getByRole('region', { name: 'The invitation' })).toBeVisible()
  return { requests, closed }
}

test('people can be chosen, reviewed and invited by keyboard alone', async () => {
  // The preselection skips the second person and takes `r0` and `r2`, which leaves `r3` to be
  // added by keyboard.
  const { requests, closed } = await openReferralPage(overviewWith([{}, { selectable: false }, {}, {}]))
  await expect.element(checkbox('Person 0')).toBeChecked()
  await userEvent.click(page.getByPlaceholder('Search by name or address'))
  // Past "Select all" to the list, down over the person who cannot be invited, and on to the button.
  await userEvent.keyboard('{Tab}{Tab}{ArrowDown}{ArrowDown}')
  await expect.element(checkbox('Person 3')).toHaveFocus()
  // Space adds the third person, Tab leaves the list for the button, and Enter opens the dialog.
  await userEvent.keyboard(' {Tab}{Enter}')

  const dialog = page.getByRole('dialog', { name: 'Invite 3 people and earn up to 300 credits?' })
  await expect.element(dialog.getByRole('button', { name: 'Close' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(button('Invite 3 people')).toHaveFocus()
  expect(requests).toEqual([])

  // Enter opens the dialog again with the focus on "Close", and going back one step from there
  // reaches the button that sends.
  await userEvent.keyboard('{Enter}{Shift>}{Tab}{/Shift}{Enter}')
  await expect.element(page.getByRole('heading', { name: 'Your invitations are out' })).toBeVisible()
  // The order counts too: the preselected people come first, then the one added by hand.
  expect(requests.map(request => request.recipient_ids)).toEqual([['r0', 'r2', 'r3']])
  await button('Done').click()
  expect(closed.count).toBe(1)
})

// The last value both makes the person selectable and decides what is expected; only the first one
// appears in the test's name.
test.each([
  ['still grows', 'preparing', true],
  ['holds only people who were invited', 'ready', false],
])(
  'the list and its controls are shown while somebody in it can be chosen: it %s',
  async (_, state, selectable) => {
    const overview = overviewWith([{ selectable }])
    await openReferralPage({ ...overview, roster: { ...overview.roster, state } })
    const controls = [
      checkbox('Person 0'),
      page.getByPlaceholder('Search by name or address'),
      button(/^Invite/),
    ]
    expect(controls.map(control => control.elements().length)).toEqual(selectable ? [1, 1, 1] : [0, 0, 0])
    const notice = page.getByText('You have invited everybody we could suggest.')
    expect(notice.elements()).toHaveLength(selectable ? 0 : 1)
  },
)

test('the focus stays in the list of invited people when its last page has loaded', async () => {
  const [latest, earlier] = ['Bo', 'Cy'].map(name => ({
    recipient_id: name,
    name,
    email: `${name}@post.example`,
    accepted_at: '2026-03-04T05:06:07Z',
  })) as [SettlementPerson, SettlementPerson]
  const overview = overviewWith([{}])
  const invited = { invited_people: [latest], invited_people_next_cursor: 'next' }
  // Bo comes with the overview and Cy with the history page, whose cursor of null ends the list.
  await openReferralPage({ ...overview, settlement: { ...overview.settlement, ...invited } }, [earlier])
  await button('Latest 1 of 2 invited').click()
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(button('Hide 2 invited people')).toHaveFocus()
})

test('markup in a name or in the invitation is text, and loads nothing', async () => {
  const markup = '<img src="https://tracker.example/a.png">'
  const html = `${markup}<script>document.title = 'taken'</script><a href="https://x.example"> Try <b>it</b> </a>`
  // The salutation is in capitals so that the exact, case-sensitive search below does not count
  // it.
  await openReferralPage(
    overviewWith([{ name: markup, sender_identity_id: 's', salutation: markup.toUpperCase() }], {
      subject: markup,
      body_text: `${markup}\n\nTry it\n\nAda`,
      body_html: html,
    }),
  )
  expect(page.getByText(markup, { exact: true }).elements()).toHaveLength(3)
  await expect.element(page.getByText('From ada@post.example')).toBeVisible()
  // The words of the link in the HTML also stand as a paragraph in the plain text, and that
  // paragraph is expected to be marked without becoming a link.
  await expect.element(page.getByText('Try it')).toHaveClass('call')
  expect(document.querySelectorAll('img, article a')).toHaveLength(0)
  expect(document.title).not.toBe('taken')
  // A picture that was fetched would have left a resource entry under its address.
  expect(performance.getEntriesByName('https://tracker.example/a.png')).toEqual([])
})

test('only those of 2,000 people near the view are drawn, and all of them can be searched and chosen', async () => {
  const { requests } = await openReferralPage(overviewWith(Array.from({ length: 2_000 }, () => ({}))))
  const drawn = () => page.getByRole('listitem').elements().length
  expect(drawn()).toBeLessThan(60)
  await checkbox('Select all').click()
  // The spaces and capitals check that the search ignores both.
  await userEvent.fill(page.getByPlaceholder('Search by name or address'), ' PERSON 1999 ')
  // This row was far out of view when everybody was chosen, so the choice cannot depend on which
  // rows are drawn.
  await expect.element(checkbox('Person 1999')).toBeChecked()
  expect(drawn()).toBe(1)
  await userEvent.fill(page.getByPlaceholder('Search by name or address'), 'nobody')
  await expect.element(page.getByText('Nobody matches your search.')).toBeVisible()

  // The search still matches nobody here, yet the button counts all 2,000: filtering must not
  // change the selection.
  await button('Invite 2,000 people').click()
  await button('Send invitations').click()
  await expect.element(button('Done')).toBeVisible()
  expect(requests[0]?.recipient_ids).toHaveLength(2_000)
})
