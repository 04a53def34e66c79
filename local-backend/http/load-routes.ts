import { readdir } from 'node:fs/promises'
import type { Route } from '../router.ts'
import { byPrecision } from './endpoints.ts'

const folder = new URL('../routes/', import.meta.url)

/** The routes of every file below `routes/`. A new subject is a new file there and needs no other line. */
export const loadRoutes = async (): Promise<Route[]> => {
  const names = await readdir(folder, { recursive: true })
  const files = names.filter(name => name.endsWith('.ts') && !name.endsWith('.test.ts'))
  const routes = (await Promise.all(files.map(importRoutes))).flat()
  const endpoints = routes.map(route => route.endpoint)
  const twice = endpoints.find((endpoint, index) => endpoints.indexOf(endpoint) !== index)
  if (twice) throw new Error(`Two routes answer ${twice}`)
  return routes.sort(byPrecision)
}

const importRoutes = async (file: string): Promise<readonly Route[]> => {
  const { default: routes }: { default?: readonly Route[] } = await import(new URL(file, folder).href)
  if (!routes) throw new Error(`routes/${file} exports no routes: what routes share lies outside that folder`)
  return routes
}
