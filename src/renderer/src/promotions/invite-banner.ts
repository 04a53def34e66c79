import { computed } from 'vue'
import { useAugustCampaignStore } from './campaign-store.ts'

/**
 * For the screen that holds the banner: it draws one while there is a variant, and says so when `openCta` answers that
 * nothing has opened.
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
