/**
 * Supplies the sample data, which hold one fixed user: each call returns a new object around the
 * same user record.
 */
export type SampleUser = Readonly<{ id: string; name: string; email: string }>

export type SampleOptions = Readonly<{ seed?: number }>

export type SampleData = Readonly<{ user: SampleUser }>

const USER: SampleUser = {
  id: '6f1d0c52-8a3e-4b57-9c21-5e7f0a94d3b8',
  name: 'Mara Ellison',
  email: 'mara.ellison@mailmoor.example',
}

export const createSampleData = (_options: SampleOptions = {}): SampleData => ({ user: USER })
