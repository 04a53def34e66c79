// What is wrong with each booking link right now. The list of links says what was wrong when the server last looked, so
// each link is read once more in the background.

import { shallowReactive } from 'vue'
import type { SchedulingEventType, SchedulingHost, SchedulingProblem } from '#shared/types/scheduling.ts'

type Answer = Pick<SchedulingEventType, 'problems' | 'hosts'>

const MAX_IN_FLIGHT = 3

export const useCardProblems = ({
  fetch,
}: Readonly<{ fetch: (id: string) => Promise<SchedulingEventType | null> }>) => {
  const answers = shallowReactive(new Map<string, Answer>())
  /** Grows with each fresher copy of a link, so that a read that was under way is dropped. */
  const stamps = new Map<string, number>()
  let generation = 0
  let waitingIds: string[] = []
  let workers = 0

  const store = ({ id, problems, hosts }: SchedulingEventType): void => {
    if (problems) answers.set(id, { problems, hosts })
  }

  const reread = async (id: string): Promise<void> => {
    const [started, stamp] = [generation, stamps.get(id)]
    // A link that cannot be read keeps what the list says of it.
    const fresh = await fetch(id).catch(() => null)
    if (fresh?.id === id && generation === started && stamps.get(id) === stamp) store(fresh)
  }

  /** A worker of an earlier list goes on with the new one: two sets of them would ask too much of the server. */
  const work = async (): Promise<void> => {
    workers++
    for (let id = waitingIds.shift(); id !== undefined; id = waitingIds.shift()) await reread(id)
    workers--
  }

  const reset = (): void => {
    generation++
    waitingIds = []
    stamps.clear()
    answers.clear()
  }

  return {
    /** Whenever a new list of links is shown. */
    probe(items: readonly SchedulingEventType[]): void {
      generation++
      answers.clear()
      waitingIds = items.filter(isProbedCard).map(({ id }) => id)
      while (workers < MAX_IN_FLIGHT && waitingIds.length > 0) void work()
    },

    /** Takes over a link that has just come from the server. */
    record(item: SchedulingEventType): void {
      stamps.set(item.id, (stamps.get(item.id) ?? 0) + 1)
      store(item)
    },

    reasonsFor: ({ id, problems }: SchedulingEventType): readonly SchedulingProblem[] | undefined =>
      answers.get(id)?.problems ?? problems,
    hostsFor: ({ id, hosts }: SchedulingEventType): readonly SchedulingHost[] =>
      answers.get(id)?.hosts ?? hosts ?? [],
    reset,
  }
}

/** Nobody can book the others. */
const isProbedCard = ({ status }: SchedulingEventType): boolean => status === 'active'
