import { request, type FullConfig } from '@playwright/test';

// Signs out whoever the local backend has begun with: tests that need an account have one of their own.
export default async function signOut({ projects: [{ use }] }: FullConfig) {
  const backend = await request.newContext({ baseURL: use.baseURL });
  for (const path of ['/api/logout', '/api/qq/logout']) await backend.post(path);
  await backend.dispose();
}
