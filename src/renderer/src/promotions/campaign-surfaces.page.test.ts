/*
 * Draws the campaign's banner and dialog in a browser with the real store, and checks what needs a
 * page: visibility, animation, focus and position. A test first calls openCampaign, which sets up
 * storage, date and bridge for one user, and then showCampaign, which mounts one part and
 * refreshes the store. Storage and recorded events last through a test, so calling showCampaign
 * again shows what a later window still remembers.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { exampleOverview, exampleStatus } from '#tests/support/example-campaign.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { preferMotion } from '#tests/support/page/prefer-motion.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AugustBenefitModal from './benefit-modal.vue'
import AugustPromoBanner from './campaign-banner.vue'
import { useAugustCampaignStore } from './campaign-store.ts'
import { useInviteBanner } from './invite-banner.ts'

/**
 * A part that is left out is refused for good, so the user has no such benefit or no invitations.
 * An empty object gives the example's own values.
 */
type Answers = Readonly<{
  status?: Parameters<typeof exampleStatus>[0]
  overview?: Parameters<typeof exampleOverview>[0]
}>

/** Opens the campaign for a user of its own: what was viewed counts for the life of the window. */
const openCampaign = (dorovId: string, { status, overview }: Answers) => {
  localStorage.clear()
  // What shows once a day would show again after midnight.
  vi.useFakeTimers({ now: new Date(2026, 7, 12, 10), toFake: ['Date', 'Temporal'] })
  // Only the date is faked. Timers and frames run in real time, which the polls and animations
  // below need.
  onTestFinished(() => void vi.useRealTimers())
  const events: Readonly<{ name: string; properties: Record<string, unknown> }>[] = []
  const refusal = { success: false, error: { message: 'None', retryable: false } } as const
  openPageBridge({
    auth: { getSession: () => ({ dorovId }) as PublicSession },
    userCenter: { getInfo: () => null },
    promotion: {
      getVedovudAugustStatus: () => (status ? { success: true, data: exampleStatus(status) } : refusal),
    },
    referral: {
      getOverview: () => (overview ? { success: true, data: exampleOverview(overview) } : refusal),
    },
    tracking: {
      event(name, properties) {
        events.push({ name, properties })
        return { success: true, data: true }
      },
    },
  })
  // The bridge is a global of the page, so it would otherwise still be there for the next test.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  return {
    eventsOf: (name: string) =>
      events.filter(event => event.name === `promotion_august_${name}`).map(({ properties }) => properties),
  }
}

/** Shows a part of the campaign without its screen. Every call acts as a new window, except that views still count. */
const showCampaign = async (part: 'banner' | 'dialog') => {
  // The store is created in setup, where the component's Pinia is at hand, and is passed out
  // through this ref.
  const campaign = shallowRef<ReturnType<typeof useAugustCampaignStore>>()
  const isShown = shallowRef(true)
  showComponent({
    setup() {
      const store = useAugustCampaignStore()
      campaign.value = store
      const { variant, endsAt, capReached, openCta, dismiss } = useInviteBanner()
      // Nothing is drawn until a variant is known. The dialog below is different in that it is
      // mounted while still closed and opens through its visible property.
      const drawBanner = () =>
        variant.value &&
        h(AugustPromoBanner, {
          variant: variant.value,
          endsAt: endsAt.value,
          capReached: capReached.value,
          onCta: openCta,
          onDismiss: dismiss,
        })
      const drawDialog = () =>
        store.modalVariant &&
        h(AugustBenefitModal, {
          visible: store.modalOpen,
          variant: store.modalVariant,
          source: store.modalSource,
          endsAt: store.modalEndsAt,
          includesReferral: store.modalIncludesReferral,
          capReached: store.capReached,
          onClose: store.closeModal,
          onPrimary: store.runPrimaryAction,
        })
      return () => isShown.value && (part === 'banner' ? drawBanner() : drawDialog())
    },
  })
  await campaign.value?.refresh()
  return {
    campaign: campaign.value as ReturnType<typeof useAugustCampaignStore>,
    // Takes the banner or dialog off the page, while the component around it and its store live
    // on.
    hide: () => {
      isShown.value = false
    },
  }
}

test('a banner counts as viewed once it is visible, and not again when it is drawn again', async () => {
  let state: DocumentVisibilityState = 'hidden'
  // Lays an own property over the one that the document inherits. It has to be configurable,
  // because deleting it is what brings the browser's value back.
  Object.defineProperty(document, 'visibilityState', { get: () => state, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(document, 'visibilityState'))
  const { eventsOf } = openCampaign('viewer', { status: { entitlement: 'invitee' } })
  const first = await showCampaign('banner')
  const banner = page.getByRole('region', { name: /^A gift from your friend/ })
  await expect.element(banner).toBeVisible()
  // The browser reports what is in view after it has drawn a frame.
  for (let frame = 0; frame < 3; frame++) await new Promise(resolve => requestAnimationFrame(resolve))
  // Being drawn counts as shown even in a hidden window, but not as viewed.
  expect([eventsOf('banner_shown').length, eventsOf('banner_viewed').length]).toEqual([1, 0])

  state = 'visible'
  // Changing the faked property does not fire anything by itself.
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.poll(() => eventsOf('banner_viewed')).toHaveLength(1)
  // The key itself has to be absent, not just undefined: this user has no overview from which a
  // copy variant could come.
  expect(Object.keys(eventsOf('banner_viewed')[0] ?? {})).not.toContain('copy_variant')
  first.hide()
  await showCampaign('banner')
  await expect.element(banner).toBeVisible()
  for (let frame = 0; frame < 3; frame++) await new Promise(resolve => requestAnimationFrame(resolve))
  // Drawing it again adds to the shown events, while the view from before the redraw still counts
  // and is not repeated.
  expect([eventsOf('banner_shown').length, eventsOf('banner_viewed').length]).toEqual([2, 1])

  await banner.getByRole('button', { name: 'Dismiss' }).click()
  expect(banner.elements()).toEqual([])
  expect(eventsOf('banner_dismissed')).toHaveLength(1)
})

test('sentences without a number or date are shown, which the build keeps as plain texts', async () => {
  const free = 'The assistant uses none of your credits, and you need not do anything.'
  const invitation = 'Choose among the people with whom you write. We send the invitation.'
  const plainTexts = { modal: { paid: { line1: free } }, referral: { line1: invitation } }
  // Replaces just these two messages by plain strings; the others stay as they are.
  i18n.global.mergeLocaleMessage('en-US', { promotion: { august: plainTexts } })
  openCampaign('reader', { status: { entitlement: 'paid' }, overview: {} })
  const { campaign } = await showCampaign('dialog')
  campaign.openModal('test')
  await expect.element(page.getByRole('dialog').getByText(free)).toBeVisible()
  await showCampaign('banner')
  await expect.element(page.getByText(invitation, { exact: false })).toBeVisible()
})

test('the button pulses once a day for a user who has never invited anybody, but not with reduced motion', async () => {
  const { eventsOf } = openCampaign('breather', { overview: { accepted: 0, copyVariant: 'quota_v2' } })
  const button = page.getByRole('button', { name: 'Choose people' })
  // Transitions on the button are animations too, so only those from CSS keyframes are counted.
  const animations = () =>
    button
      .element()
      .getAnimations()
      .filter(one => one instanceof CSSAnimation)

  await preferMotion('reduce')
  const calm = await showCampaign('banner')
  await expect.element(button).toBeVisible()
  expect(animations()).toEqual([])
  // The banner still reports that it is due to pulse, but no start is reported. The day is thus
  // not used up, and the next window can pulse.
  expect(eventsOf('banner_shown')).toMatchObject([{ breathing: true, content_state: 'claimable' }])
  expect(eventsOf('banner_breathe_started')).toEqual([])
  calm.hide()

  await preferMotion('no-preference')
  const lively = await showCampaign('banner')
  await expect.element(button).toBeVisible()
  const [breath] = animations()
  expect(eventsOf('banner_breathe_started')).toHaveLength(1)
  // Jumps to the end instead of waiting for it. The class has to go once the animation is over.
  breath?.finish()
  await expect.poll(() => button.element().classList).not.toContain('is-breathing')
  lively.hide()

  await showCampaign('banner')
  await expect.element(button).toBeVisible()
  // It is still the same day, and the pulse of the window before has been remembered.
  expect(eventsOf('banner_shown').at(-1)).toMatchObject({ breathing: false })
  expect(eventsOf('banner_breathe_started')).toHaveLength(1)
})

test('the credits to earn count up once a day, and show at once with reduced motion', async () => {
  openCampaign('claimer', { status: { entitlement: 'paid' }, overview: { people: 1200, accepted: 0 } })
  // Strips the separators, so '120,000' becomes 120000. Without the element the result is NaN,
  // which equals no expected amount, so a poll goes on.
  const readAmount = () => Number(document.querySelector('.amount')?.textContent.replace(/\D/g, ''))
  /** Opens the dialog and returns the amount with which it was first drawn. */
  const open = async () => {
    const { campaign, hide } = await showCampaign('dialog')
    // The refresh may already have opened the dialog by itself. It has to be closed first, or its
    // first drawing would be missed.
    campaign.hideModal()
    await nextTick()
    const first = Promise.withResolvers<number>()
    // The observer is called right after the change to the page and before the next frame, so the
    // count has had no time to move. Later calls do not matter, since a promise keeps its first
    // value.
    const observer = new MutationObserver(() => first.resolve(readAmount()))
    observer.observe(document.body, { childList: true })
    campaign.openModal('test')
    const firstAmount = await first.promise
    observer.disconnect()
    await expect.poll(readAmount).toBe(120_000)
    await expect.element(page.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '0')
    hide()
    return firstAmount
  }
  await preferMotion('reduce')
  // With 1,200 people the full amount is 120,000, which is 100 for each. Reduced motion shows it
  // at once without using up the day, so the next opening still starts at 0, and the one after
  // that does not.
  expect(await open()).toBe(120_000)
  await preferMotion('no-preference')
  expect(await open()).toBe(0)
  expect(await open()).toBe(120_000)
})

test('the dialog can be used by keyboard alone, and explains its credits inside the window', async () => {
  const { eventsOf } = openCampaign('typist', {
    status: { entitlement: 'paid', pricing_mode: 'soft_cap_100_percent_off', usage_limit: 5000 },
  })
  const { campaign } = await showCampaign('dialog')
  const dialog = page.getByRole('dialog', { name: 'The assistant is free until August 31' })
  await expect.element(dialog.getByRole('button', { name: 'Close' })).toHaveFocus()
  await userEvent.keyboard('{Tab}')
  const explanation = dialog.getByText(/^This offer covers 5,000 credits/)
  await expect.element(explanation).toBeVisible()
  const { left, right, top, bottom } = await boxAtRest(() => explanation.element())
  expect([left >= 0, top >= 0, right <= innerWidth, bottom <= innerHeight]).toEqual([true, true, true, true])
  // Looks up what a click in the middle of the explanation would hit. Getting anything but the
  // explanation means that it lets the pointer through.
  const underPointer = document.elementFromPoint((left + right) / 2, (top + bottom) / 2)
  expect(underPointer, 'the explanation is in the way of the button below').not.toBe(explanation.element())
  // The next stop is the main button. For a paid user without invitations it only closes the
  // dialog, which counts as a click and not as a dismissal.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.poll(() => dialog.elements()).toEqual([])
  expect([eventsOf('primary_clicked').length, eventsOf('modal_dismissed').length]).toEqual([1, 0])

  campaign.openModal('test')
  await expect.element(dialog).toBeVisible()
  // Closing with Escape is a dismissal, unlike closing through the button.
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => dialog.elements()).toEqual([])
  expect(eventsOf('modal_dismissed')).toHaveLength(1)
  await expect.poll(() => eventsOf('modal_viewed').length).toBeGreaterThan(0)
})
