import { eventsOf } from '#shared/telemetry/build-event.ts'
import { createTracker } from './use-tracking.ts'

const onboardingEvent = eventsOf('onboarding')

export const onboardingTelemetry = {
  /** The user has picked a scene of the animation that welcomes new users. */
  heroSceneSelected: createTracker((scene: string) =>
    onboardingEvent('onboarding_hero_scene_selected', { scene }),
  ),
} as const
