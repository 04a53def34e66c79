// The servers that a user can sign in to. Their ids and the names of the environments are stored in the user
// configuration, so neither may ever change.

import { appFacts } from '#platform/process/app-facts.ts'

export const ENV_NAMES = ['production', 'development', 'localhost'] as const
export type EnvironmentName = (typeof ENV_NAMES)[number]

export type LoginEndpoint = Readonly<{
  id: string
  /** Shown when the message of `nameKey` has no translation. */
  name: string
  nameKey: string
  nameKeyWin?: string
  origins: Readonly<Record<EnvironmentName, string>>
}>

export const DEFAULT_LOGIN_ENDPOINT_ID = 'default'
const DEFAULT_LOCAL_PORT = 4870

/** Lists the endpoints. The local servers use the given port and the next one. */
export const createLoginEndpoints = (localPort = DEFAULT_LOCAL_PORT): readonly LoginEndpoint[] => [
  {
    id: DEFAULT_LOGIN_ENDPOINT_ID,
    name: 'Viriroro',
    nameKey: 'login.endpoint.default',
    origins: {
      production: 'https://www.viriroro.example',
      development: 'https://dev.viriroro.example',
      localhost: `http://127.0.0.1:${localPort}`,
    },
  },
  {
    id: 'enterprise',
    name: 'Viriroro Enterprise',
    nameKey: 'login.endpoint.enterprise',
    origins: {
      production: 'https://www.viriroro-enterprise.example',
      development: 'https://dev.viriroro-enterprise.example',
      localhost: `http://127.0.0.1:${localPort + 1}`,
    },
  },
]

/** Lets several runs from source work at the same time, each with its own local server. */
const localPortOfRun = (): number | undefined =>
  (!appFacts.isPackaged && Number(process.env.VEDOVUD_PLATFORM_PORT)) || undefined

/** The endpoints of this process. */
export const LOGIN_ENDPOINTS = createLoginEndpoints(localPortOfRun())

export const findLoginEndpoint = (id: string, endpoints = LOGIN_ENDPOINTS): LoginEndpoint | undefined =>
  endpoints.find(endpoint => endpoint.id === id)

export const loginEndpointOrigin = (endpoint: LoginEndpoint, environment: EnvironmentName): string =>
  endpoint.origins[environment]

export const allLoginEndpointOrigins = (
  environment: EnvironmentName,
  endpoints = LOGIN_ENDPOINTS,
): readonly string[] => endpoints.map(endpoint => loginEndpointOrigin(endpoint, environment))

/** Company endpoints allow only company sign-in, and the default one everything else. */
export const getLoginMethodAvailability = (id: string): Readonly<{ sso: boolean; other: boolean }> => {
  const isDefault = id === DEFAULT_LOGIN_ENDPOINT_ID
  return { sso: !isDefault, other: isDefault }
}

/** The name of a file that belongs to one endpoint. A launch may name an unknown id. */
export const sessionFileForEndpoint = (baseName: string, id: string): string =>
  `${baseName}-${encodeURIComponent(id)}`
