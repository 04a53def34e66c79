/** The companies of the sample's people. Projects are named after them. */
export const COMPANIES = [
  { name: 'Nordkai', domain: 'nordkai.example' },
  { name: 'Lumen & Sons', domain: 'lumen.example' },
  { name: 'Halden Bridge', domain: 'haldenbridge.example' },
  { name: 'Atelier 9', domain: 'atelier9.example' },
  { name: 'Osprey', domain: 'osprey-travel.example' },
] as const
