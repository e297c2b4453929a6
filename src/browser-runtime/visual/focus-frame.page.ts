export type FocusFrame = HTMLElement & { __quorRaf?: number };

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Four corner marks that settle round a box, from so many pixels further out. Handed to the cursor's script. */
export function createFocusFrame(
  largestCorner: number,
  startDistance: number,
): { frame: FocusFrame; put(box: Box): void } {
  const frame = document.createElement('div') as FocusFrame;
  frame.className = '__quor_true_focus_frame';
  frame.setAttribute('aria-hidden', 'true');
  const corners = ['top_left', 'top_right', 'bottom_left', 'bottom_right'].map((name) => {
    const corner = document.createElement('div');
    corner.className = `__quor_true_focus_corner __quor_true_focus_${name}`;
    const x = name.endsWith('left') ? -startDistance : startDistance;
    const y = name.startsWith('top') ? -startDistance : startDistance;
    corner.style.transform = `translate(${x}px, ${y}px)`;
    return corner;
  });
  frame.append(...corners);
  document.documentElement.append(frame);
  requestAnimationFrame(() => {
    frame.style.opacity = '1';
    for (const { style } of [frame, ...corners]) style.transform = 'none';
  });
  const put = (box: Box) => {
    for (const side of ['left', 'top', 'width', 'height'] as const) frame.style[side] = `${box[side]}px`;
    const corner = Math.max(10, Math.min(largestCorner, Math.min(box.width, box.height) * 0.35));
    for (const { style } of corners) style.width = style.height = `${corner}px`;
  };
  return { frame, put };
}

/** Removes the ring round what the agent types into. Tells whether there was one. */
export function fadeFocusRing(): boolean {
  const ring = document.getElementById('__quor_focus_ring') as FocusFrame | null;
  if (!ring) return false;
  if (ring.__quorRaf) cancelAnimationFrame(ring.__quorRaf);
  ring.removeAttribute('id'); // Stops the following even when the cancelling came too late.
  ring.style.transition = 'opacity .3s ease-out';
  ring.style.opacity = '0';
  setTimeout(() => ring.remove(), 300);
  return true;
}
