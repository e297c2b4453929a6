"""Stands for a dependency that the shell looks for before it starts a backend."""
