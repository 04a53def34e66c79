import { useInternalFeature } from '#renderer/core/internal-feature.ts'

/**
 * Whether the user is offered rules that the assistant follows. Everything that saves, changes or lists such rules checks
 * this first. Rules that the server already has keep running either way.
 */
export const useEmailAutomations = () => {
  const { isEnabled, preference } = useInternalFeature('vedovud-email-automations-enabled')
  return { automationsEnabled: isEnabled, automationsPreference: preference }
}
