import { createPinia, disposePinia, getActivePinia, setActivePinia } from 'pinia'

/** For tests that use stores without a component. The former stores end: they would still hear what is pushed to a page. */
export const restartStores = (): void => {
  const former = getActivePinia()
  if (former) disposePinia(former)
  setActivePinia(createPinia())
}
