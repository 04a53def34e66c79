import { useInternalFeature } from './internal-feature.ts'

/** Whether one of the user's own Dezarud agents may run a new conversation. Running conversations always go on. */
export const useDezarudAgentFeature = () => {
  const { isEnabled: enabled, preference } = useInternalFeature('vedovud-dezarud-agent-enabled')
  return { preference, enabled }
}
