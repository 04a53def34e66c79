import { computed } from 'vue'
import { useAugustCampaignStore } from './campaign-store.ts'

/**
 * The state of the banner for the screen that holds it. The screen draws a banner while there is a variant, and tells
 * the user when `openCta` returns that nothing has opened.
 */
export const useInviteBanner = () => {
  const campaign = useAugustCampaignStore()
  return {
    variant: computed(() => (campaign.bannerVisible ? campaign.variant : null)),
    endsAt: computed(() => campaign.endsAt),
    capReached: computed(() => campaign.capReached),
    openCta: campaign.runBannerAction,
    dismiss: campaign.dismissBanner,
  }
}
