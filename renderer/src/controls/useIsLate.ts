import { useEffect, useState } from "react";

/** Whether the component has been there for so many milliseconds. */
export function useIsLate(after: number): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = window.setTimeout(() => setLate(true), after);
    return () => window.clearTimeout(timer);
  }, [after]);
  return isLate;
}
