import { useState } from "react";

/** What a toolbar is told of its popup, and tells. */
export interface ToolPopupProps {
  /** Another value closes the open popup. */
  closePopupsSignal: number;
  onPopupOpenChange: (isOpen: boolean) => void;
}

/** The popup that one of the tools has opened, as seen from the screen: Escape closes it before the tools. */
export function useToolPopup() {
  const [isOpen, setOpen] = useState(false);
  const [closePopupsSignal, setSignal] = useState(0);
  return {
    isOpen,
    close() {
      setOpen(false);
      setSignal((signal) => signal + 1);
    },
    props: { closePopupsSignal, onPopupOpenChange: setOpen } satisfies ToolPopupProps,
  };
}
