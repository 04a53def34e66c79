/*
 * Takes one random step of calendar work, sometimes after an invitation has arrived; changes are
 * three times as likely as new events.
 */
import { changeEvent, planEvent } from './plan-events.ts'
import { type Planner, receiveInvitation } from './planner.ts'

const WORK = [planEvent, changeEvent, changeEvent, changeEvent]

export const workInCalendar = async (planner: Planner): Promise<void> => {
  if (planner.random.chance(0.15)) receiveInvitation(planner)
  await planner.random.pick(WORK)(planner)
}
