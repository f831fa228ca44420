// The console's floating popovers: the colour lab and the cover colours stand above the page, each beside its row.

interface FloatingPanelOptions {
  /** Pixels between the popover and its anchor. */
  gap?: number;
  /** Pixels that stay free at the window's edges. */
  pad?: number;
}

/** Takes the popovers out of the console: they'd be cut off at its edge, and go when it goes. */
function liftFxFloatingPopups(): void {
  for (const id of ['cover-color-pop', 'color-lab-pop', 'cover-color-loupe']) {
    const popup = document.getElementById(id);
    if (popup && popup.parentElement !== document.body) document.body.append(popup);
  }
}

/** Beside the anchor where there's room, in narrow windows under or above it. */
function placeFxFloatingPanel(
  pop?: HTMLElement | null,
  anchor?: Element | null,
  { gap = 12, pad = 14 }: FloatingPanelOptions = {},
): void {
  const box = anchor?.getBoundingClientRect?.();
  if (!pop || !box) return;
  const page = document.documentElement;
  const windowWidth = Math.max(320, innerWidth || page.clientWidth || 320);
  const windowHeight = Math.max(320, innerHeight || page.clientHeight || 320);
  const own = pop.getBoundingClientRect();
  const width = Math.min(pop.offsetWidth || own.width || 330, windowWidth - 2 * pad);
  const height = Math.min(pop.offsetHeight || own.height || 260, windowHeight - 2 * pad);

  let left: number;
  let top: number;
  if (windowWidth < 760) {
    left = box.left + box.width / 2 - width / 2;
    top = box.bottom + gap;
    if (top + height > windowHeight - pad) top = Math.max(pad, box.top - height - gap);
  } else {
    const roomRight = windowWidth - box.right - pad;
    const isRight = roomRight >= width + gap || roomRight >= box.left - pad;
    left = isRight ? box.right + gap : box.left - width - gap;
    top = clampRange(box.top + box.height / 2 - height / 2, pad, windowHeight - height - pad);
  }
  pop.style.left = `${Math.round(clampRange(left, pad, windowWidth - width - pad))}px`;
  pop.style.top = `${Math.round(top)}px`;
  pop.style.transform = '';
}

/** Puts the open colour pop-ups beside their rows again, after whatever has moved those. */
function repositionFxFloatingPanels(): void {
  const lab = document.getElementById('color-lab-pop');
  if (lab?.classList.contains('show') && colorLabState.picker) {
    placeFxFloatingPanel(lab, colorLabAnchor(colorLabState.picker));
  }
  const cover = document.getElementById('cover-color-pop');
  if (cover?.classList.contains('show')) {
    const row = document.getElementById('visual-tint-auto-btn') ?? document.getElementById('visual-tint-picker');
    placeFxFloatingPanel(cover, row ?? cover);
  }
}
