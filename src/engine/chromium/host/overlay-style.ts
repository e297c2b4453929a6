/** The looks of what the host page draws itself: quiet, and light or dark as the desktop is. */
export const OVERLAY_STYLE = `
/* Else Ctrl+A in a box leaves all views painted as selected. */
html { user-select: none }
.quor { color-scheme: light dark; color: light-dark(#1d1d20, #ececef); font: 13px/1.45 system-ui, sans-serif;
  --paper: light-dark(#fff, #2a2a2d); --line: light-dark(#0000001f, #ffffff24); --soft: light-dark(#0000000f, #ffffff17);
  --quiet: light-dark(#6a6a70, #a2a2a8); --accent: light-dark(#2563c9, #4c8df5); user-select: none; cursor: default }
.quor-cover, dialog.quor { zoom: calc(1 / var(--zoom, 1)) }
.quor-cover { position: fixed; inset: 0; z-index: 2147483647 }
.quor-menu { position: absolute; box-sizing: border-box; min-width: 180px; max-width: 360px; max-height: calc(100vh - 8px);
  overflow: auto; padding: 4px; background: var(--paper); border: 1px solid var(--line); border-radius: 8px;
  box-shadow: 0 6px 20px #0000002e; outline: none }
.quor-menu div { display: flex; justify-content: space-between; gap: 28px; padding: 4px 10px; border-radius: 5px;
  white-space: nowrap; outline: none }
.quor-menu span:first-child { overflow: hidden; text-overflow: ellipsis }
.quor-menu span:last-child { color: var(--quiet) }
.quor-menu [aria-disabled] { color: var(--quiet); opacity: .65 }
.quor-menu hr { height: 1px; margin: 4px 10px; border: 0; background: var(--line) }
.quor-menu div:focus, .quor-menu [aria-expanded=true] { background: var(--soft) }
dialog.quor { box-sizing: border-box; padding: 20px; border: 1px solid var(--line); border-radius: 12px;
  background: var(--paper); box-shadow: 0 16px 48px #00000047; outline: none }
dialog.quor::backdrop { background: #0000002b }
.quor-box { width: 420px; max-width: calc(100vw - 32px) }
.quor-box h2 { margin: 0; font-size: 14px; font-weight: 600; overflow-wrap: anywhere; white-space: pre-wrap }
.quor-box p { max-height: 50vh; margin: 6px 0 0; overflow: auto; color: var(--quiet); overflow-wrap: anywhere;
  white-space: pre-wrap; user-select: text; cursor: auto }
.quor input, .quor select { box-sizing: border-box; padding: 5px 8px; font: inherit; color: inherit;
  background: light-dark(#fff, #1f1f22); border: 1px solid var(--line); border-radius: 6px }
.quor-box input { width: 100%; margin-top: 14px }
.quor-buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px }
.quor button { padding: 5px 14px; font: inherit; color: inherit; background: var(--soft); border: 0; border-radius: 6px }
.quor button:hover { background: light-dark(#0000001a, #ffffff24) }
.quor button:disabled { opacity: .5 }
.quor button.quor-main { color: #fff; background: var(--accent) }
.quor :is(button, input, select):focus-visible { outline: 2px solid var(--accent); outline-offset: 1px }
.quor-files { display: flex; flex-direction: column; width: 760px; max-width: calc(100vw - 24px); height: 520px;
  max-height: calc(100vh - 24px); padding: 16px; gap: 10px }
.quor-files h2 { margin: 0; font-size: 14px; font-weight: 600 }
.quor-path { display: flex; align-items: center; gap: 2px; overflow: hidden }
.quor-path button { flex: 0 1 auto; min-width: 20px; padding: 3px 8px; overflow: hidden; background: none;
  text-overflow: ellipsis; white-space: nowrap }
.quor-path button:last-of-type { font-weight: 600 }
.quor-path span { color: var(--quiet) }
.quor-body { display: flex; flex: 1; min-height: 0; gap: 10px }
.quor-places { display: flex; flex-direction: column; flex: 0 0 130px; gap: 2px; overflow: auto }
.quor-places button { padding: 5px 10px; overflow: hidden; background: none; text-align: left; text-overflow: ellipsis }
.quor-places button[aria-current=true] { background: var(--soft) }
.quor-list { flex: 1; min-width: 0; padding: 4px; overflow: auto; scrollbar-width: thin;
  border: 1px solid var(--line); border-radius: 8px; outline: none }
.quor-list:focus-visible { border-color: var(--accent) }
.quor-list > div { display: flex; align-items: center; gap: 12px; padding: 4px 8px; border-radius: 5px;
  content-visibility: auto; contain-intrinsic-height: 27px }
.quor-list > div > :nth-child(2) { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
.quor-list > div > :nth-child(n + 3) { flex: none; width: 66px; color: var(--quiet); font-size: 12px; text-align: right;
  white-space: nowrap }
.quor-list > div > :nth-child(4) { width: 92px }
.quor-list > [aria-selected=true] { background: var(--soft) }
.quor-list:focus > [aria-selected=true] { color: #fff; background: var(--accent) }
.quor-list:focus > [aria-selected=true] > * { color: #fff }
.quor-list p { margin: 0; padding: 24px; color: var(--quiet); text-align: center }
.quor-list svg { flex: none; width: 16px; height: 16px; fill: var(--quiet) }
.quor-list .quor-folder svg { fill: var(--accent) }
.quor-foot { display: flex; align-items: center; gap: 8px }
.quor-foot input { flex: 1; min-width: 0 }
.quor-foot select { max-width: 180px }
.quor-files [role=status]:empty { display: none }
.quor-files [role=status] { color: light-dark(#b3261e, #f2a19b) }`;
