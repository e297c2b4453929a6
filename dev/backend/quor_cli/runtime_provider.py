"""Stands for the module that a backend's first chat needs; the shell looks for it before it starts a backend."""
