import { useInternalFeature } from '#renderer/core/internal-feature.ts'

/**
 * Whether the user is offered rules that the assistant follows. Whatever saves, changes or lists such rules asks it first.
 * Rules that the server has keep running either way.
 */
export const useEmailAutomations = () => {
  const { isEnabled, preference } = useInternalFeature('vedovud-email-automations-enabled')
  return { automationsEnabled: isEnabled, automationsPreference: preference }
}
