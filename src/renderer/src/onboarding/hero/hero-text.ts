import { useI18n } from 'vue-i18n'

/** Reads the sample mail, people and dates of the animation. */
export const useHeroText = () => {
  const { t } = useI18n()
  return (name: string): string => t(`onboarding.connectMailbox.hero.${name}`)
}
