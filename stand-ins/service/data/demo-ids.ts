/** Who and what a fresh stand-in holds. The ids are the same everywhere, so that a binding file outlives a reset. */
export const demo = {
  userId: '5e1f0c3a-7b42-4d19-9a60-2c8d4e6f1a01',
  subject: 'stand-in|demo',
  email: 'robin@harbor.example',
  accountId: 'a3c9d7e1-52b8-4f06-8d34-7e1b9c0a2f02',
  accountName: 'Robin Vale',
  projects: [
    { id: 'b71e4a90-3c5d-4e27-a8f1-60d2c9b3e403', name: 'Harbor Shop', remote: 'git.example/harbor/shop' },
    { id: 'c48f2b6d-9e01-4a73-b5c2-1f7a8d0e6504', name: 'Tide Tables', remote: 'git.example/harbor/tide-tables' },
  ],
} as const;
