import { useI18n } from 'vue-i18n'

/** The sample mail, people and dates in the animation. */
export const useHeroText = () => {
  const { t } = useI18n()
  return (name: string): string => t(`onboarding.connectMailbox.hero.${name}`)
}
