// The credit campaign as the signed-in user meets it: their benefit, and the credits that they earn by inviting others.
// What was last known shows at once; the backend's answers then decide, and are asked for anew when they run out.

import { useOnline } from '@vueuse/core'
import { defineStore } from 'pinia'
import { type ComputedRef, computed, toRefs, watch } from 'vue'
import { callMainPlain, IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import { requestWorkspace } from '#renderer/core/shell-requests.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { finiteNumber, wireBoolean } from '#shared/read-fields.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import type { AugustPromotionStatus } from '#shared/types/promotion.ts'
import type { ReferralOverview, ReferralQuota, ReferralSettlement } from '#shared/types/referral.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { consumeOpening, isBannerDismissed, rememberDismissal } from './campaign-markers.ts'
import { type CampaignSnapshot, readSnapshot, removeSnapshot, writeSnapshot } from './campaign-snapshot.ts'
import { delayUntilRefresh, deriveCampaign, renewSnapshot } from './campaign-state.ts'
import { promotionTelemetry } from './campaign-telemetry.ts'

type CampaignState = {
  /** Whose campaign this is. */
  accountDorovId: string | null
  status: AugustPromotionStatus | null
  userInfo: UserCenterInfo | null
  referralOverview: ReferralOverview | null
  snapshot: CampaignSnapshot | null
  loading: boolean
  /** It is known whether the campaign has an entry. */
  entryResolved: boolean
  rosterStale: boolean
  modalOpen: boolean
  modalSource: string
  /** The end of the campaign whose banner the user has just dismissed. */
  dismissedEnd: string | null
}

type Refresh = Readonly<{ isCurrent: () => boolean; done: Promise<void> }>
type Activity = {
  refreshing: Refresh | null
  stopTimer: (() => void) | null
  /** How often the status could not be read since it last could. */
  failures: number
  waitsForNetwork: boolean
}

/** A call that has failed on the way holds no answer. */
type Delivery<Data> = IpcResult<IpcResult<Data>>

const createFirstState = (): CampaignState => ({
  accountDorovId: null,
  status: null,
  userInfo: null,
  referralOverview: null,
  snapshot: null,
  loading: false,
  entryResolved: false,
  rosterStale: false,
  modalOpen: false,
  modalSource: '',
  dismissedEnd: null,
})

const INVITE_CARD = { surface: 'invite_card' }

export const useAugustCampaignStore = defineStore('augustCampaign', () => {
  const user = useUserScope()
  const state = user.state(createFirstState)
  const activity = user.state<Activity>(() => ({
    refreshing: null,
    stopTimer: null,
    failures: 0,
    waitsForNetwork: false,
  }))
  const campaign = computed(() => deriveCampaign(state))
  const isOnline = useOnline()

  user.onSignOut(() => {
    if (state.accountDorovId) removeSnapshot(state.accountDorovId)
  })

  const clearProjection = (nextDorovId: string | null): void => {
    activity.stopTimer?.()
    activity.failures = 0
    activity.waitsForNetwork = false
    if (state.accountDorovId && state.accountDorovId !== nextDorovId) removeSnapshot(state.accountDorovId)
    Object.assign(state, createFirstState(), { accountDorovId: nextDorovId })
  }
  const endLoading = (): void => {
    state.loading = false
    state.entryResolved = true
  }
  const endWithout = (nextDorovId: string | null): void => {
    clearProjection(nextDorovId)
    endLoading()
  }

  const restoreSnapshot = (dorovId: string): void => {
    if (state.status || state.snapshot) return
    state.snapshot = readSnapshot(dorovId)
    if (state.snapshot) state.entryResolved = true
  }

  /** Answers whether it is settled what the user's benefit is. */
  const takeStatus = (delivery: Delivery<AugustPromotionStatus>): boolean => {
    const answer = delivery.success ? delivery.data : undefined
    if (answer?.success) {
      state.status = answer.data
      activity.failures = 0
      return true
    }
    activity.failures++
    if (answer?.error.code === 'EOFFLINE') {
      activity.waitsForNetwork = true
      return false
    }
    const { code, status, retryable }: Partial<IpcError> = answer?.error ?? {}
    const failure = {
      status: finiteNumber(status) ?? 0,
      code: code ?? 'ipc_rejected',
      retryable: wireBoolean(retryable) ?? true,
    }
    promotionTelemetry.statusFailed(failure)
    return !failure.retryable
  }

  /** Answers whether the user's invitations are known now. A final refusal says that there are none. */
  const takeOverview = (delivery: Delivery<ReferralOverview>): boolean => {
    if (!delivery.success) return false
    const answer = delivery.data
    if (!answer.success && answer.error.retryable !== false) return false
    state.referralOverview = answer.success ? answer.data : null
    state.rosterStale = false
    return true
  }

  const reportStatus = ({ campaign: terms, entitlement }: AugustPromotionStatus): void => {
    const { eligibilitySources, softCapApplies, liveCapReached, inviterAvailable, inviterCompleted } =
      campaign.value
    promotionTelemetry.statusSucceeded({
      campaignState: terms.state,
      entitlementState: entitlement.state,
      eligibilitySource: eligibilitySources.join(',') || 'none',
      usageState: entitlement.usage_state ?? 'unavailable',
      softCapApplies,
      capReached: liveCapReached,
      referralAvailable: inviterAvailable,
      referralCompleted: inviterCompleted,
    })
  }

  const persistSnapshot = (dorovId: string, answered: Parameters<typeof renewSnapshot>[1]): void => {
    state.snapshot = renewSnapshot(state, answered)
    if (state.snapshot) writeSnapshot(dorovId, state.snapshot)
    else removeSnapshot(dorovId)
  }

  const scheduleRefresh = (): void => {
    activity.stopTimer?.()
    const delayMs = delayUntilRefresh(state, activity.failures, Date.now())
    activity.stopTimer = delayMs === null ? null : user.setTimeout(() => void refresh(), delayMs)
  }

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

  const openModalOnce = (dorovId: string): void => {
    const { liveVariant: variant, liveCapReached: capReached, contractRevision: revision } = campaign.value
    const source = variant && consumeOpening({ dorovId, revision, variant, capReached })
    if (source) showModal(source, capReached)
  }

  const runRefresh = async (isCurrent: () => boolean): Promise<void> => {
    state.loading = true
    const dorovId = await readUserId()
    if (!isCurrent()) return
    if (dorovId === null) return endWithout(null)
    if (dorovId) {
      if (dorovId !== state.accountDorovId) clearProjection(dorovId)
      state.loading = true
      restoreSnapshot(dorovId)
    }
    if (!isOnline.value) {
      activity.waitsForNetwork = true
      return endLoading()
    }

    const [status, info, overview] = await Promise.all([
      callMainPlain(main => main.promotion?.getVedovudAugustStatus()),
      callMainPlain(main => main.userCenter?.getInfo()),
      callMainPlain(main => main.referral?.getOverview()),
    ])
    if (!isCurrent()) return
    const dorovIdNow = await readUserId()
    if (!isCurrent()) return
    if (dorovId && dorovIdNow !== undefined && dorovIdNow !== dorovId) return endWithout(dorovIdNow)
    const userInfo = info.success ? info.data : null
    const owner = dorovId ?? (userInfo?.dorovId || null)
    if (!owner || (userInfo && userInfo.dorovId !== owner)) return endWithout(owner)
    if (owner !== state.accountDorovId) clearProjection(owner)

    endLoading()
    const isBenefitSettled = takeStatus(status)
    if (userInfo) state.userInfo = userInfo
    const hasOverview = takeOverview(overview)
    const hasStatus = status.success && status.data.success
    if (hasStatus && state.status) reportStatus(state.status)
    persistSnapshot(owner, { status: hasStatus, overview: hasOverview })
    scheduleRefresh()
    // The status names the terms under which an opening is remembered. Without them it would open a second time.
    if (state.status || isBenefitSettled) openModalOnce(owner)
  }

  /** Overlapping calls are one. Never rejects: what could not be read stays as it was. */
  const refresh = (): Promise<void> => {
    if (activity.refreshing?.isCurrent()) return activity.refreshing.done
    const isCurrent = user.fenceLatest('campaign')
    const done = runRefresh(isCurrent).finally(() => {
      if (activity.refreshing?.isCurrent === isCurrent) activity.refreshing = null
    })
    activity.refreshing = { isCurrent, done }
    return done
  }
  watch(isOnline, isBack => {
    if (!isBack || !activity.waitsForNetwork) return
    activity.waitsForNetwork = false
    void refresh()
  })

  /** What an accepted batch of invitations has changed. An overview that was asked for earlier knows nothing of it. */
  const adoptReferralSettlement = (settlement: ReferralSettlement, quota: ReferralQuota): void => {
    user.fenceLatest('campaign')
    state.loading = false
    state.rosterStale = true
    if (state.snapshot && state.accountDorovId) {
      const { invitableRemaining: _, ...snapshot } = state.snapshot
      state.snapshot = { ...snapshot, acceptedInvites: settlement.accepted_invites }
      writeSnapshot(state.accountDorovId, state.snapshot)
    }
    if (state.referralOverview) state.referralOverview = { ...state.referralOverview, settlement, quota }
    // The refresh that was just dropped would have done it.
    scheduleRefresh()
  }

  const openModal = (source: string): void => showModal(source, campaign.value.capReached)

  /** For whatever else closes it than the user's wish to be rid of it. */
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

  /** Answers whether it was carried out. */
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

  /** Answers whether it was carried out. */
  const runBannerAction = async (): Promise<boolean> => {
    const { variant } = campaign.value
    if (!variant) return false
    if (variant === 'inviter') return openReferral('inviter', 'banner')
    if (variant !== 'paid') return openMembership(variant, 'banner')
    openModal('banner')
    return true
  }

  const bannerVisible = computed(() => {
    const { variant, endsAt } = campaign.value
    if (!variant || endsAt === state.dismissedEnd) return false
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
    ...toRefs(state),
    ...fieldsOf(campaign),
    bannerVisible,
    refresh,
    reset: user.end,
    readSnapshot,
    adoptReferralSettlement,
    openModal,
    closeModal,
    hideModal,
    runPrimaryAction,
    runBannerAction,
    dismissBanner,
  }
})

/** Null when nobody is signed in, undefined while that cannot be told. */
const readUserId = async (): Promise<string | null | undefined> => {
  const session = await callMainPlain(main => main.auth?.getSession())
  if (session.success) return session.data && (session.data.dorovId || undefined)
  return session.error.code === IPC_UNAVAILABLE ? null : undefined
}

/** Each field by itself, so that a screen is drawn anew only for what it shows. */
const fieldsOf = <Fields extends object>(source: ComputedRef<Fields>) =>
  Object.fromEntries(
    Object.keys(source.value).map(name => [name, computed(() => source.value[name as keyof Fields])]),
  ) as { readonly [Name in keyof Fields]: ComputedRef<Fields[Name]> }
