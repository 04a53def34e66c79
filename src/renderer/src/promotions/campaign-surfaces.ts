// Where the user meets the credit campaign: its dialog and its banner, and what a click on them does.

import { type ComputedRef, computed } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { requestWorkspace } from '#renderer/core/shell-requests.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { isBannerDismissed, rememberDismissal } from './campaign-markers.ts'
import type { deriveCampaign } from './campaign-state.ts'
import { promotionTelemetry } from './campaign-telemetry.ts'

export type SurfaceFields = {
  /** The id of the user whose campaign this is. */
  accountDorovId: string | null
  modalOpen: boolean
  modalSource: string
  /** The end of the campaign whose banner the user has just dismissed. */
  dismissedEnd: string | null
}

const INVITE_CARD = { surface: 'invite_card' }

export const createCampaignSurfaces = (
  state: SurfaceFields,
  campaign: ComputedRef<ReturnType<typeof deriveCampaign>>,
) => {
  const showModal = (source: string, capReached: boolean): void => {
    const { modalVariant, modalIncludesReferral, modalRewardCardActive } = campaign.value
    if (!modalVariant) return
    state.modalOpen = true
    state.modalSource = source
    promotionTelemetry.modalShown(
      source,
      modalVariant,
      modalIncludesReferral,
      modalRewardCardActive,
      capReached,
    )
  }

  const openModal = (source: string): void => showModal(source, campaign.value.capReached)

  /** Hides the dialog without reporting that the user has dismissed it. */
  const hideModal = (): void => {
    state.modalOpen = false
  }

  const closeModal = (): void => {
    const { modalVariant, modalIncludesReferral, modalRewardCardActive, capReached } = campaign.value
    if (state.modalOpen && modalVariant)
      promotionTelemetry.modalDismissed(
        modalVariant,
        modalIncludesReferral,
        modalRewardCardActive,
        capReached,
      )
    hideModal()
  }

  const reportPrimaryClick = (...[variant, source]: Parameters<typeof promotionTelemetry.primaryClicked>) => {
    const {
      capReached,
      modalIncludesReferral: includesReferral,
      modalRewardCardActive: rewardCard,
    } = campaign.value
    promotionTelemetry.primaryClicked(variant, source, { capReached, includesReferral, rewardCard })
  }

  const openReferral = (variant: 'inviter' | 'combined', source: 'modal' | 'banner'): true => {
    featureFunnel.start('referral_invite', INVITE_CARD)
    featureFunnel.ok('referral_invite', INVITE_CARD)
    requestWorkspace('referral')
    reportPrimaryClick(variant, source)
    hideModal()
    return true
  }

  const openMembership = async (
    variant: 'free' | 'invitee',
    source: 'modal' | 'banner',
  ): Promise<boolean> => {
    reportPrimaryClick(variant, source)
    const opened = await callMainPlain(main => main.userCenter?.openMembership(variant))
    const isOpened = opened.success && opened.data === true
    if (isOpened) hideModal()
    return isOpened
  }

  /** Does what the button of the dialog offers, and returns whether that has worked. */
  const runPrimaryAction = async (): Promise<boolean> => {
    const { modalVariant, modalIncludesReferral } = campaign.value
    if (modalIncludesReferral) return openReferral('combined', 'modal')
    if (modalVariant === 'inviter') return openReferral('inviter', 'modal')
    if (modalVariant === 'free') return openMembership('free', 'modal')
    if (!modalVariant) {
      closeModal()
      return false
    }
    reportPrimaryClick(modalVariant, 'modal')
    hideModal()
    return true
  }

  /** Does what the button of the banner offers, and returns whether that has worked. */
  const runBannerAction = async (): Promise<boolean> => {
    const { variant } = campaign.value
    if (!variant) return false
    if (variant === 'inviter') return openReferral('inviter', 'banner')
    if (variant !== 'paid') return openMembership(variant, 'banner')
    openModal('banner')
    return true
  }

  const bannerVisible = computed(() => {
    const { variant, endsAt, inviterCompleted } = campaign.value
    // A user without invitations left is not asked to invite people.
    const isVain = variant === 'inviter' && inviterCompleted
    if (!variant || isVain || endsAt === state.dismissedEnd) return false
    return !state.accountDorovId || !isBannerDismissed(state.accountDorovId, endsAt)
  })

  const dismissBanner = (): void => {
    const { variant, endsAt } = campaign.value
    if (!variant) return
    state.dismissedEnd = endsAt
    if (state.accountDorovId) rememberDismissal(state.accountDorovId, endsAt)
    promotionTelemetry.bannerDismissed(variant)
  }

  return {
    showModal,
    openModal,
    closeModal,
    hideModal,
    runPrimaryAction,
    runBannerAction,
    bannerVisible,
    dismissBanner,
  }
}
