// Diagnostics and memory. A browser can free nothing for the system, so the numbers are made up.
import { sayOnce } from './kit';
import { windowIsAway } from './window';

/**
 * Snapshots are computed from these figures. The total is fixed, while a trim lowers playerMB and
 * a successful purge lowers usedMB, so later answers build on earlier ones.
 */
const totalMB = 16_384;
let usedMB = 9800;
let playerMB = 620;
let purges = 0;

const snapshot = () => ({
  totalMB,
  usedMB,
  freeMB: totalMB - usedMB,
  usedPercent: Math.round((usedMB / totalMB) * 100),
  process: { rssMB: playerMB },
});
const memoryStatus = () => ({ ok: true, snapshot: snapshot(), elevated: false, systemPurgeAvailable: true });

export const machine = {
  reportStartupDiag: async (report: unknown) => console.info('[desktop host] start', report),
  getGpuDiagnostics: async () => ({ host: 'browser', hardwareAcceleration: 'unknown' }),
  getMemorySnapshot: async () => memoryStatus(),
  configureMemoryReduct: async (_settings: unknown) => memoryStatus(),
  async trimAppMemory({ reason = '' } = {}) {
    // A reason other than 'manual' gets a trim only while the window is away.
    if (reason !== 'manual' && !windowIsAway()) return { ok: true, skipped: true, reason: 'foreground-visible' };
    sayOnce('Memory figures are made up: a browser cannot trim a process.');
    // Repeated trims take 620 to 496, 397 and 318, then stop at the floor of 280.
    playerMB = Math.max(280, Math.round(playerMB * 0.8));
    return { ok: true, after: snapshot() };
  },
  // Each of the possible ends in turn.
  async purgeSystemMemory(_request: unknown) {
    sayOnce('Memory figures are made up: a browser cannot trim a process.');
    // The counter is read before it's raised: the first call succeeds, the second meets a
    // cooldown, the third needs an administrator and the fourth succeeds again.
    const turn = purges++ % 3;
    if (turn === 1) return { ...memoryStatus(), result: { ok: false, skipped: true, reason: 'cooldown' } };
    if (turn === 2) return { ...memoryStatus(), result: { ok: false, needAdmin: true, message: '需要管理员权限' } };
    const freedMB = Math.round(usedMB * 0.08);
    // Subtracted before memoryStatus() runs, so the answer already counts the purge: of 9800, 784
    // are freed and 9016 stay in use.
    usedMB -= freedMB;
    return { ...memoryStatus(), result: { ok: true, freedMB } };
  },
};
