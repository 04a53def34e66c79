/** People in the providers' directories who are in none of the sample mail. */
export const SAMPLE_DIRECTORY = {
  gmail: [
    { name: 'Beatrix Vandersloot', address: 'beatrix@vandersloot-glass.example' },
    { name: 'Cormac Thistlewood', address: 'cormac.thistlewood@mailmoor.example' },
    { name: 'Ximena Quiroga', address: 'xq@quiroga-prints.example' },
  ],
  outlook: [
    { name: 'Dagny Ravnsborg', address: 'd.ravnsborg@ellison-partner.example' },
    { name: 'Oyelaran, Folasade', address: 'f.oyelaran@ellison-partner.example' },
    { name: 'Reception', address: 'front-desk@ellison-partner.example' },
  ],
  imap: [],
} as const
